/*
 * Checks what a DNS cache remembers, for how long and for whom. Most tests ask a caching resolver
 * that stands before a fake one, and tell a hit from a miss by whether the fake's query count has
 * moved. Others play the resolver themselves: a lookup that misses marks the name as being asked,
 * and a later success or failure report ends that state and wakes those who wait.
 */
#include "network_services/dns_resolver/dns_cache.h"

#include <functional>
#include <future>

#include <gtest/gtest.h>

#include "support/network_namespace.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace network_services::dns_resolver {
namespace {

using namespace oxu;

// Knows two addresses for every name.
struct FakeResolver : Implements<IDnsForwardResolver, IResolverTimeout> {
  result_t Resolve(const wstring_view_t&, const ForwardResolveRequest* request,
                   Forward::Results* addresses) override {
    // Counted before answer() runs, so a query that fails or throws counts too.
    ++queries;
    *addresses = {"192.0.2.1", "192.0.2.2"};
    // Just a limit of 1 shortens the list; with a limit of 5 both addresses come back.
    if (request->maxResults == 1) addresses->pop_back();
    return answer();
  }
  result_t SetTimeout(const std::uint32_t* milliseconds) override {
    return timeout = *milliseconds, sOk;
  }
  result_t GetTimeout(std::uint32_t* milliseconds) override { return *milliseconds = timeout, sOk; }

  std::function<result_t()> answer = [] { return sOk; };
  int queries = 0;
  std::uint32_t timeout = 0;
};

class DnsCacheTest : public testing::Test {
 protected:
  DnsCacheTest() {
    EXPECT_EQ(cache_->CreateCachingForwardResolver(fake_.get(), resolver_.Ref()), sOk);
  }

  // The number of addresses, or the failure.
  result_t Resolve(const char16_t* name, std::uint32_t max_results = 0) {
    // The count shares its type with the failures, so 2 means two addresses, while eTimeout is
    // passed through.
    const ForwardResolveRequest request{max_results};
    Forward::Results addresses;
    const result_t result = resolver_->Resolve(name, &request, &addresses);
    return result == sOk ? addresses.size() : result;
  }

  // True if the call got past the cache to the fake. Asking is not neutral: a miss stores the new
  // answer, so the order of these checks within a test matters.
  bool Queries(const char16_t* name, std::uint32_t max_results = 0) {
    const int before = fake_->queries;
    Resolve(name, max_results);
    return fake_->queries != before;
  }

  void Set(DnsCacheSettings settings) { ASSERT_EQ(cache_->SetSettings(&settings), sOk); }

  // A caller who finds another's query in progress.
  std::future<result_t> StartWaiter(const char16_t* name) {
    Forward::Results none;
    // The miss makes this thread the one that owes an answer, so the waiter finds a query in
    // progress and does not ask the fake. The trace is cleared before the waiter starts, or an
    // earlier waiter's message would end the wait below too soon.
    EXPECT_EQ(cache_->LookupForward(name, nullptr, &none), eNotMatched);
    services_.tracer->Clear();
    auto waiter = std::async(std::launch::async, [this, name] { return Resolve(name); });
    WaitFor([&] { return services_.tracer->Contains("query is in progress - waiting"); });
    return waiter;
  }

  TestServices services_;
  const ObjectPtr<DnsCache> cache_ = Object<DnsCache>::New(services_.locator.get());
  const ObjectPtr<FakeResolver> fake_ = MakeObject<FakeResolver>();
  ObjectPtr<IDnsForwardResolver> resolver_;
};

TEST_F(DnsCacheTest, RemembersAnswersAndFailuresUntilCleared) {
  EXPECT_EQ(Resolve(u"a"), 2);
  fake_->answer = [] { return eTimeout; };
  EXPECT_EQ(Resolve(u"a"), 2);
  // The spelling counts: "A" is not served from "a". The caller who asked sees the timeout itself,
  // later ones get eNotFound from the cache, which makes two queries in all.
  EXPECT_EQ(Resolve(u"A"), eTimeout);
  EXPECT_EQ(Resolve(u"A"), eNotFound);
  EXPECT_EQ(fake_->queries, 2);
  EXPECT_EQ(cache_->ClearCache(), sOk);
  EXPECT_TRUE(Queries(u"a"));
}

TEST_F(DnsCacheTest, ForgetsWhatAnotherNetworkHasAnswered) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  network.AddLink("t0");
  // The fixture's cache_ was made before this thread entered the namespace, so the test needs a
  // cache made inside it.
  const auto cache = Object<DnsCache>::New(services_.locator.get());
  Forward::Results addresses;
  EXPECT_EQ(cache->LookupForward(u"a", nullptr, &addresses), eNotMatched);
  cache->ForwardSucceeded(u"a", nullptr, {"192.0.2.9"});
  EXPECT_EQ(cache->LookupForward(u"a", nullptr, &addresses), sOk);
  network.Ip("addr add 192.0.2.5/24 dev t0");
  EXPECT_EQ(cache->LookupForward(u"a", nullptr, &addresses), eNotMatched);
}

TEST(DnsCacheTable, ForgetsAQueryInProgressButForThoseWhoWait) {
  DnsCacheTable<Forward> table;
  const DnsCacheTable<Forward>::Key key{u"a", false};
  Forward::Results found;
  DnsCacheTable<Forward>::EntryPtr query;
  const auto find = [&] {
    return table.FindEntryOrInsertTemporary(key, 0, UINT64_MAX, &found, &query);
  };
  EXPECT_EQ(find(), eNotMatched);
  // eNotMatched tells the caller to ask, eLocked that somebody already does.
  EXPECT_EQ(find(), eLocked);
  table.Forget();
  EXPECT_EQ(find(), eNotMatched);  // the new network is asked at once
  table.Succeed(key, 0, {"192.0.2.1"}, UINT64_MAX);
  // The first answer after Forget() reaches whoever holds the query but is not kept, so the next
  // find() misses again. The answer that follows this miss is kept.
  EXPECT_EQ(table.Wait(query, std::chrono::milliseconds(0), &found), sOk);
  EXPECT_EQ(found, Forward::Results{"192.0.2.1"});
  EXPECT_EQ(find(), eNotMatched);
  table.Succeed(key, 0, {"192.0.2.2"}, UINT64_MAX);
  EXPECT_EQ(find(), sOk);
}

TEST_F(DnsCacheTest, AnswersAndFailuresHaveLifetimesOfTheirOwn) {
  Set({.positiveTtl = UINT64_MAX, .negativeTtl = 1});
  Resolve(u"good");
  fake_->answer = [] { return eNotFound; };
  Resolve(u"bad");
  WaitFor([&] { return Queries(u"bad"); });
  EXPECT_FALSE(Queries(u"good"));

  // A negative lifetime of 0 does not mean that failures are dropped at once: "worse" is still
  // remembered when "brief", stored after it with a lifetime of 1, has run out.
  Set({.positiveTtl = 1, .negativeTtl = 0});
  Resolve(u"worse");
  fake_->answer = [] { return sOk; };
  Resolve(u"brief");
  WaitFor([&] { return Queries(u"brief"); });
  EXPECT_FALSE(Queries(u"worse"));
}

TEST_F(DnsCacheTest, AListThatMayBeCutShortServesNobodyWhoWantsMore) {
  // Two addresses under a limit of 2 may be a cut list, so it serves limits of 1 and 2 but not 5.
  // The query for 5 brings two again, fewer than its limit, so that list is complete and serves
  // even a request without a limit.
  EXPECT_TRUE(Queries(u"a", 2));
  EXPECT_EQ(Resolve(u"a", 1), 2);
  EXPECT_FALSE(Queries(u"a", 2));
  EXPECT_TRUE(Queries(u"a", 5));
  EXPECT_FALSE(Queries(u"a", 0));

  // Also when the entry was first made for a request without a limit.
  Set({.positiveTtl = 1});
  Resolve(u"b");
  // Set before the wait, so that the one-address list is not stored with the lifetime of 1. If
  // that list expired early, the last check would pass without testing anything.
  Set({});
  WaitFor([&] { return Queries(u"b", 1); });
  EXPECT_EQ(Resolve(u"b"), 2);
}

TEST_F(DnsCacheTest, WhatExpiresFirstMakesRoom) {
  Set({.maxForwardEntries = 4});
  // With room for four, "e" pushes out "a". A hit does not prolong an entry: "b" has just been
  // read, yet a limit of 2 leaves "d" and "e". Asking for "c" then costs "d", which is why "e" is
  // still a hit and "d" a miss.
  for (const char16_t* name : {u"a", u"b", u"c", u"d", u"e"}) Resolve(name);
  EXPECT_FALSE(Queries(u"b"));
  Set({.maxForwardEntries = 2});
  EXPECT_FALSE(Queries(u"d") || Queries(u"e"));
  EXPECT_TRUE(Queries(u"c"));
  EXPECT_FALSE(Queries(u"e"));
  EXPECT_TRUE(Queries(u"d"));

  DnsCacheSettings settings;
  EXPECT_EQ(cache_->GetSettings(&settings), sOk);
  EXPECT_EQ(settings.maxForwardEntries, 2u);
  EXPECT_EQ(cache_->SetSettings(nullptr), eInvalidArgument);
  EXPECT_EQ(cache_->GetSettings(nullptr), eInvalidArgument);
}

TEST_F(DnsCacheTest, CallersWaitForTheQueryInProgress) {
  auto answered = StartWaiter(u"a");
  auto failed = StartWaiter(u"b");
  auto cleared = StartWaiter(u"c");
  cache_->ForwardSucceeded(u"a", nullptr, {"192.0.2.9"});
  // One address, the reported one; the fake would have given two.
  EXPECT_EQ(answered.get(), 1);
  cache_->ForwardFailed(u"b", nullptr);
  EXPECT_EQ(failed.get(), eNotFound);
  cache_->ClearCache();
  EXPECT_EQ(cleared.get(), eNotFound);

  constexpr std::uint32_t kTimeout = 10;
  EXPECT_EQ(QueryInterfaceOrThrow<IResolverTimeoutSetter>(resolver_.get())->SetTimeout(&kTimeout),
            sOk);
  EXPECT_EQ(fake_->timeout, kTimeout);
  // Nobody answers for "d", so the waiter gives up after the timeout set above, which applies to
  // waiting as well as to the resolver behind the cache.
  EXPECT_EQ(StartWaiter(u"d").get(), eNotFound);
  EXPECT_EQ(fake_->queries, 0);
}

TEST_F(DnsCacheTest, AResolverThatRaisesLeavesNoQueryInProgress) {
  fake_->answer = []() -> result_t { throw std::bad_alloc(); };
  // The exception becomes a result and the query ends as a failure. If it stayed in progress, the
  // second call would wait for an answer that never comes.
  EXPECT_EQ(Resolve(u"a"), eOutOfMemory);
  EXPECT_EQ(Resolve(u"a"), eNotFound);
}

TEST_F(DnsCacheTest, ALateAnswerThatOvertakesTheTimeoutStays) {
  fake_->answer = [&] {
    // The answer arrives while the resolver is still running, and the timeout returned afterwards
    // must not replace it. An answer for a name that nobody has looked up is not stored.
    cache_->ForwardSucceeded(u"a", nullptr, {"192.0.2.9"});
    cache_->ForwardSucceeded(u"unasked", nullptr, {"192.0.2.9"});
    return eTimeout;
  };
  EXPECT_EQ(Resolve(u"a"), eTimeout);
  EXPECT_EQ(Resolve(u"a"), 1);
  EXPECT_TRUE(Queries(u"unasked"));
}

}  // namespace
}  // namespace network_services::dns_resolver
