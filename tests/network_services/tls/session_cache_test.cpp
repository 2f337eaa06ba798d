/*
 * Checks how long the TLS session cache keeps sessions and which it gives up, by storing and
 * reading them under a host and port. The cache reads its time from the fixture's now_, so tests
 * move the clock instead of waiting.
 */
#include "network_services/tls/session/session_cache.h"

#include <thread>

#include <gtest/gtest.h>

#include "raised.h"

namespace network_services {
namespace {

using namespace std::chrono_literals;

class SessionCacheTest : public testing::Test {
 protected:
  void Store(const char* host, oxu::duration_t lifetime, const std::string& session = "s") {
    EXPECT_EQ(cache_.StoreSession(host, 443, lifetime, BytesOf(session)), oxu::sOk);
  }
  std::string Get(const char* host, std::uint16_t port = 443) {
    oxu::bytes_t session;
    if (cache_.GetSession(host, port, &session) == oxu::eNotFound) return "none";
    return {session.begin(), session.end()};
  }

  SslSessionCache::Clock::time_point now_;
  SslSessionCache cache_{nullptr, [this] { return now_; }};
};

TEST_F(SessionCacheTest, KeepsTheLatestSessionOfAHostAndPort) {
  Store("a", 0, "old");
  Store("a", 0, "new");
  EXPECT_EQ(Get("a"), "new");
  EXPECT_EQ(Get("a", 8443), "none");
  EXPECT_EQ(Get("b"), "none");
}

TEST_F(SessionCacheTest, SessionsExpireAfterTheirLifetimeOrADay) {
  // Lifetimes are in milliseconds: 7'200'000 is two hours, and the session is still valid at
  // exactly that age. Zero means a day, and 0xFFFFFFFF, over 49 days, is cut to a day.
  Store("hint", 7'200'000);
  Store("none", 0);
  Store("long", 0xFFFFFFFF);
  now_ += 2h;
  EXPECT_EQ(Get("hint"), "s");
  now_ += 1ms;
  EXPECT_EQ(Get("hint"), "none");
  now_ += 22h - 1ms;
  EXPECT_EQ(Get("none") + Get("long"), "ss");
  now_ += 1ms;
  EXPECT_EQ(Get("none") + Get("long"), "nonenone");
}

TEST_F(SessionCacheTest, AFullCacheDropsWhatExpiresFirst) {
  cache_.SetLimits({.maxEntries = 2});
  Store("late", 3000);
  Store("early", 1000);
  // Storing a known host again replaces its entry and must not push out early.
  Store("late", 3000);
  EXPECT_EQ(Get("early"), "s");
  Store("third", 2000);
  EXPECT_EQ(Get("late") + Get("early") + Get("third"), "snones");

  cache_.SetLimits({.maxEntries = 0});
  Store("fourth", 1000);
  EXPECT_EQ(Get("late") + Get("fourth"), "nonenone");
}

TEST_F(SessionCacheTest, ServesManyThreads) {
  cache_.SetLimits({.maxEntries = 2});
  std::vector<std::jthread> threads;
  for (const char* host : {"a", "b", "c", "d"}) {
    threads.emplace_back([this, host] {
      for (int round = 0; round < 1000; ++round) {
        Store(host, 0, host);
        // Four hosts share two places, so a session may be gone already, but it must not be
        // another host's.
        const std::string session = Get(host);
        EXPECT_TRUE(session == host || session == "none");
      }
    });
  }
}

}  // namespace
}  // namespace network_services
