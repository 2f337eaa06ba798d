// Who downloads a list while others want it too.
#include "network_services/revocation/status/download_turn.h"

#include <gtest/gtest.h>

#include <semaphore>
#include <thread>
#include <vector>

namespace network_services::certificate_revocation_checker {
namespace {

TEST(DownloadTurn, ComesToOneAfterTheOther) {
  std::string come;
  const auto enter = [&](DownloadTurn& turn, char name) {
    turn.Enter([&, name] { come += name; });
  };
  DownloadTurn a("list"), b("list"), c("list"), other("another");
  enter(a, 'a');
  enter(b, 'b');
  enter(c, 'c');
  enter(other, 'o');
  EXPECT_EQ(come, "ao");
  b.Leave();
  EXPECT_EQ(come, "ao");
  a.Leave();
  a.Leave();
  EXPECT_EQ(come, "aoc");
  enter(b, 'b');
  c.Leave();
  EXPECT_EQ(come, "aocb");
}

TEST(DownloadTurn, NeedsNoStackForThoseThatLeaveAtOnce) {
  constexpr int kCount = 100'000;
  int come = 0;
  DownloadTurn first("list");
  first.Enter([] {});
  std::vector<std::unique_ptr<DownloadTurn>> turns;
  for (int index = 0; index < kCount; ++index) {
    DownloadTurn& turn = *turns.emplace_back(std::make_unique<DownloadTurn>("list"));
    turn.Enter([&] {
      ++come;
      turn.Leave();
    });
  }
  first.Leave();
  EXPECT_EQ(come, kCount);
}

TEST(DownloadTurn, BelongsToOneThreadAtATime) {
  int holders = 0, most = 0, come = 0;
  std::vector<std::jthread> threads;
  for (int index = 0; index < 4; ++index) {
    threads.emplace_back([&] {
      for (int round = 0; round < 1000; ++round) {
        std::binary_semaphore turn_has_come(0);
        DownloadTurn turn("list");
        turn.Enter([&] { turn_has_come.release(); });
        turn_has_come.acquire();
        most = std::max(most, ++holders);
        ++come;
        --holders;
      }
    });
  }
  threads.clear();
  EXPECT_EQ(most, 1);
  EXPECT_EQ(come, 4000);
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
