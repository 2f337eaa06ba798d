#include "dns_client/cache/dns_client_cache.h"

#include <string>

#include <gmock/gmock.h>

#include "dns_client/cache/async_dns_client_cache.h"
#include "support/test_services.h"

namespace dns_client {
namespace {

using namespace oxu;
using namespace std::chrono_literals;
using testing::ElementsAre;

class DnsClientCacheTest : public testing::Test {
 protected:
  result_t Get(string_view_t host) {
    return cache_->GetFromCache(string_t(host), &addresses_, &remaining_);
  }
  void Add(string_view_t host) { cache_->AddToCache(string_t(host), {"192.0.2.1"}, 300); }

  DnsClientCache::Time now_;
  const ObjectPtr<DnsClientCache> cache_ =
      MakeObject<DnsClientCache>(nullptr, [this] { return now_; });
  AddressTexts addresses_;
  std::uint64_t remaining_ = 0;
};

TEST_F(DnsClientCacheTest, KeepsTheFirstAnswerUntilItExpires) {
  Add("a.test");
  EXPECT_EQ(cache_->AddToCache("a.test", {"192.0.2.2"}, 900), sOk);
  now_ += 299900ms;
  ASSERT_EQ(Get("a.test"), sOk);
  EXPECT_THAT(addresses_, ElementsAre("192.0.2.1"));
  EXPECT_EQ(remaining_, 1u);
  EXPECT_EQ(Get("A.test"), eNotFound);

  now_ += 100ms;
  EXPECT_EQ(Get("a.test"), eNotFound);
  Add("a.test");
  EXPECT_EQ(Get("a.test"), sOk);
  cache_->ClearCache();
  EXPECT_EQ(Get("a.test"), eNotFound);
}

TEST_F(DnsClientCacheTest, KeepsNeitherAddressesNorAnswersWithoutATimeToLive) {
  EXPECT_EQ(cache_->AddToCache("192.0.2.1", {"192.0.2.1"}, 300), sFalse);
  EXPECT_EQ(Get("192.0.2.1"), eNotFound);
  EXPECT_EQ(cache_->AddToCache("a.test", {"192.0.2.1"}, 0), sOk);
  EXPECT_EQ(Get("a.test"), eNotFound);
}

TEST_F(DnsClientCacheTest, PushesTheLeastRecentlyUsedOut) {
  const auto host = [](int number) { return "host" + std::to_string(number); };
  for (int number = 0; number < 501; ++number) Add(host(number));
  ASSERT_EQ(Get(host(0)), sOk);
  Add(host(1));  // is no use of it
  Add("one more");
  for (int number = 0; number < 501; ++number) {
    EXPECT_EQ(Get(host(number)), number == 1 ? eNotFound : sOk) << number;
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

  CreateDnsClientCache(nullptr, services.locator.get())->AddToCache("a", {"x", "::1"}, 300);
  EXPECT_THAT(ToString(hosts->addresses), ElementsAre("::1"));
  EXPECT_EQ(hosts->ttl_ms, 300'000u);

  const auto cache = CreateAsyncDnsClientCache(services.locator.get(), nullptr);
  DnsResolveResult result;
  hosts->ttl_ms = 1500;
  ASSERT_TRUE(cache->GetFromCache("a", &result));
  EXPECT_EQ(result.addresses, hosts->addresses);
  EXPECT_EQ(result.ttl, 1u);

  hosts->answer = eNotFound;
  EXPECT_FALSE(cache->GetFromCache("a", &result));
  hosts->answer = sFalse;
  EXPECT_TRUE(cache->GetFromCache("a", &result));
  EXPECT_TRUE(result.addresses.empty());
  EXPECT_EQ(cache->ClearCache(), eAccessDenied);
}

}  // namespace
}  // namespace dns_client
