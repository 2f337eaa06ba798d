/*
 * Checks how DNS answers are kept, expire and are pushed out, and how a cache supplied by the host
 * takes over. The fixture's cache takes its time from a field that a test moves by hand, so
 * nothing waits for a time to live. Lookups write into one shared result, whose fields are read
 * right after the lookup they belong to. The last test registers a host's cache before the
 * client's is created, and follows the conversion between seconds and milliseconds.
 */
#include "dns_client/cache/dns_client_cache.h"

#include <string>

#include <gmock/gmock.h>

#include "support/test_services.h"

namespace dns_client {
namespace {

using namespace oxu;
using namespace std::chrono_literals;
using testing::ElementsAre;

class DnsClientCacheTest : public testing::Test {
 protected:
  bool Get(string_view_t host) { return cache_->GetFromCache(string_t(host), &found_); }
  void Add(string_view_t host, const char* address = "192.0.2.1", std::uint64_t ttl = 300) {
    cache_->AddToCache(string_t(host), {{ParseIpAddressOrThrow(address)}, ttl});
  }

  // The callback given to cache_ reads this at each call, so moving it forward ages the entries
  // already stored.
  DnsClientCache::Time now_;
  const ObjectPtr<DnsClientCache> cache_ =
      MakeObject<DnsClientCache>(nullptr, [this] { return now_; });
  DnsResolveResult found_;
};

TEST_F(DnsClientCacheTest, KeepsTheFirstAnswerUntilItExpires) {
  Add("a.test");
  Add("a.test", "192.0.2.2", 900);
  // Of the 300 s, 100 ms are left, and they count as 1 s, not as 0. The second Add has neither
  // replaced the address nor stretched the life to 900 s.
  now_ += 299900ms;
  ASSERT_TRUE(Get("a.test"));
  EXPECT_THAT(ToString(found_.addresses), ElementsAre("192.0.2.1"));
  EXPECT_EQ(found_.ttl, 1u);
  EXPECT_FALSE(Get("A.test"));

  // Exactly 300 s have passed now, and an entry ends at that moment, not after it.
  now_ += 100ms;
  EXPECT_FALSE(Get("a.test"));
  Add("a.test");
  EXPECT_TRUE(Get("a.test"));
  cache_->ClearCache();
  EXPECT_FALSE(Get("a.test"));
}

TEST_F(DnsClientCacheTest, KeepsNeitherAddressesNorAnswersWithoutATimeToLive) {
  Add("192.0.2.1");
  EXPECT_FALSE(Get("192.0.2.1"));
  Add("a.test", "192.0.2.1", 0);
  EXPECT_FALSE(Get("a.test"));
}

TEST_F(DnsClientCacheTest, PushesTheLeastRecentlyUsedOut) {
  const auto host = [](int number) { return "host" + std::to_string(number); };
  for (int number = 0; number < 501; ++number) Add(host(number));
  // All 501 entries fit. This lookup makes host0 the most recently used, so host1 is the one to go
  // when "one more" needs room.
  ASSERT_TRUE(Get(host(0)));
  Add(host(1));  // is no use of it
  Add("one more");
  for (int number = 0; number < 501; ++number) {
    EXPECT_EQ(Get(host(number)), number != 1) << number;
  }
}

struct HostCache : Implements<IExternalDnsClientCache> {
  result_t AddToCache(const string_t&, const vector_t<ip_t>& added, std::uint32_t ms) override {
    addresses = added;
    ttl_ms = ms;
    return sOk;
  }
  result_t GetFromCache(const string_t&, vector_t<ip_t>* found, std::uint32_t* ms) override {
    *found = addresses;
    *ms = ttl_ms;
    return answer;
  }
  result_t ClearCache() override { return eAccessDenied; }

  vector_t<ip_t> addresses;
  std::uint32_t ttl_ms = 0;
  result_t answer = sOk;
};

TEST(ExternalDnsClientCache, TakesThePlaceOfOurOwn) {
  const TestServices services;
  const auto hosts = MakeObject<HostCache>();
  services.locator->Set<IExternalDnsClientCache>(hosts);

  const auto cache = CreateAsyncDnsClientCache(services.locator.get(), nullptr);
  cache->AddToCache("a", {{ParseIpAddressOrThrow("::1")}, 300});
  EXPECT_THAT(ToString(hosts->addresses), ElementsAre("::1"));
  EXPECT_EQ(hosts->ttl_ms, 300'000u);

  DnsResolveResult result;
  // 1500 ms become 1 s, rounded down, so the answer isn't taken to last longer than the host said.
  hosts->ttl_ms = 1500;
  ASSERT_TRUE(cache->GetFromCache("a", &result));
  EXPECT_EQ(result.addresses, hosts->addresses);
  EXPECT_EQ(result.ttl, 1u);

  hosts->answer = eNotFound;
  EXPECT_FALSE(cache->GetFromCache("a", &result));
  // sFalse is a success code, so this counts as a hit, but one without addresses, although
  // HostCache has filled in "::1".
  hosts->answer = sFalse;
  EXPECT_TRUE(cache->GetFromCache("a", &result));
  EXPECT_TRUE(result.addresses.empty());
  EXPECT_EQ(cache->ClearCache(), eAccessDenied);
}

}  // namespace
}  // namespace dns_client
