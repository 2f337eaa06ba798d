/*
 * Runs `ip` commands in a network namespace of the test's own and checks which of them wake two
 * watchers, one opened for kRoutes and one for kMoves. Both are open before the first command, and
 * both signals are polled and reset after each, so that a row of the table answers for its own
 * command alone.
 */
#include <gtest/gtest.h>

#include "platform/network/network_changes.h"
#include "support/network_namespace.h"
#include "support/wait_for.h"

namespace oxu::platform {
namespace {

TEST(NetworkChanges, AreOnlyThoseThatWereAskedFor) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  network.AddLink("a0");
  NetworkChanges routes, moves;
  ASSERT_EQ(routes.Open(NetworkChanges::kRoutes), kNoError);
  ASSERT_EQ(moves.Open(NetworkChanges::kMoves), kNoError);

  // Wait(0) polls without blocking. The reset keeps one command's signal from counting for the
  // next.
  const auto take = [](NetworkChanges& changes) {
    const bool heard = changes.signal()->Wait(0);
    changes.Reset();
    return heard;
  };
  // Default routes wake both watchers, an IPv4 address just kMoves. The last row adds the address
  // anew, because the renewal below needs one to change.
  const struct {
    const char* command;
    bool route, move;
  } cases[] = {{"route add 203.0.113.0/24 dev a0", false, false},
               {"route del 203.0.113.0/24 dev a0", false, false},
               {"-6 route add 2001:db8::/64 dev a0", false, false},
               {"route add default dev a0", true, true},
               {"-6 route add default dev a0", true, true},
               {"route del default dev a0", true, true},
               {"link add br0 up type bridge", false, false},
               {"-6 addr add 2001:db8::2/64 dev a0", false, false},
               {"addr add 192.0.2.5/24 dev a0", false, true},
               {"addr del 192.0.2.5/24 dev a0", false, true},
               {"addr add 192.0.2.5/24 dev a0", false, true}};
  for (const auto& test : cases) {
    network.Ip(test.command);  // when it returns, the kernel has told of it
    EXPECT_EQ(take(routes), test.route) << test.command;
    EXPECT_EQ(take(moves), test.move) << test.command;
  }
  // An address that is renewed stays, which shows a hundredth of a second after it has come.
  WaitFor([&] {
    network.Ip("addr change 192.0.2.5/24 dev a0 valid_lft 3600 preferred_lft 3600");
    return !take(moves);
  });
}

}  // namespace
}  // namespace oxu::platform
