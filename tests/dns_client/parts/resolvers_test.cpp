// The two resolvers that the client is made of: our own over UDP, and the system's.
#include <arpa/inet.h>
#include <netdb.h>
#include <sys/resource.h>

#include <latch>
#include <map>

#include <gmock/gmock.h>

#include "dns_client/system/lookup_threads.h"
#include "dns_client/system/system_dns_resolver.h"
#include "dns_client/udp/async_dns_client_impl.h"
#include "network_services/socket/boost_error.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "support/dns/resolve_outcome.h"
#include "support/dns/scripted_dns_server.h"
#include "support/network_namespace.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace dns_client {
namespace {

using namespace oxu;
using Datagrams = std::vector<ScriptedDnsServer::Datagram>;

// Both kinds of resolver run on the same pool and take their token from the one source here. A
// stop is final: whatever a test resolves after RequestStop is cancelled too.
class ResolverTest : public testing::Test {
 protected:
  const TestServices services_;
  const std::shared_ptr<IIoContextProvider> io_ =
      CreateIoContextThreadPool(services_.locator.get(), u"dns");
  const CancellationSource stop_;
};

class UdpClientTest : public ResolverTest {
 protected:
  Task<DnsResolveResult> Resolve(const char* host, DnsServers servers, TimeLimit timeout = {},
                                 std::uint32_t cache_mode = kUseCache) {
    return client_->ResolveAsync(host, Always(std::move(servers)), cache_mode, stop_.GetToken(),
                                 timeout);
  }

  // Each test gets its own client and cache, so neither answers nor what was learnt about servers
  // pass from one test to another.
  const std::shared_ptr<AsyncDnsClientImpl> client_ = std::make_shared<AsyncDnsClientImpl>(
      services_.tracer.get(), io_, CreateAsyncDnsClientCache(nullptr, services_.tracer.get()));
};

TEST_F(UdpClientTest, MergesBothFamiliesAndCachesThem) {
  const ScriptedDnsServer server([](const ReceivedQuery& query) {
    const std::uint32_t ttl = query.ipv6 ? 60 : 300;
    return Datagrams{{query.Answer({"2001:db8::1", "192.0.2.2", "192.0.2.1", "192.0.2.2"}, ttl)}};
  });
  const Task<DnsResolveResult> first = Resolve("a.test", {server.endpoint()});
  EXPECT_EQ(Outcome(first), "192.0.2.2 192.0.2.1 2001:db8::1");
  EXPECT_EQ(GetResult(first).ttl, 60u);

  // This one comes from the cache, so the count stays at 2, one query for each family. Skipping
  // the lookup sends two more.
  EXPECT_EQ(Outcome(Resolve("a.test", {server.endpoint()})), Outcome(first));
  EXPECT_EQ(server.queries(), 2u);
  EXPECT_EQ(Outcome(Resolve("a.test", {server.endpoint()}, {}, kSkipCacheLookup)), Outcome(first));
  EXPECT_EQ(server.queries(), 4u);
}

TEST_F(UdpClientTest, AsksNoServerForThisMachine) {
  const ScriptedDnsServer lying(AnswerWith({"203.0.113.1"}));
  for (const char* host : {"localhost", "a.localhost"}) {
    EXPECT_THAT(Outcome(Resolve(host, {lying.endpoint()})), testing::StartsWith("127.0.0.1"));
  }
  EXPECT_EQ(lying.queries(), 0u);
}

TEST_F(UdpClientTest, NeedsNoServerForSomeHosts) {
  // An address given as the host is its own answer and doesn't expire, which the largest 32-bit
  // number stands for.
  EXPECT_EQ(GetResult(Resolve("10.0.0.1", {})).ttl, 4294967295u);
  EXPECT_EQ(Outcome(Resolve("::1", {})), "::1");
  EXPECT_EQ(Outcome(Resolve("0.0.0.0", {})), "Not found");
  EXPECT_EQ(Outcome(Resolve("a.test", {})), "Not found");
  // There is a server this time, so the error comes from the empty label and not from the lack of
  // anyone to ask.
  const ScriptedDnsServer silent;
  EXPECT_EQ(Outcome(Resolve("a..test", {silent.endpoint()})), "Invalid argument");
  // The token is looked at even for a host that needs no query.
  stop_.RequestStop();
  EXPECT_EQ(Outcome(Resolve("10.0.0.1", {})), "Operation cancelled");
}

// None of these has a time limit, so none may wait for another datagram.
TEST_F(UdpClientTest, BearsStrangersAndOneDatagramThatIsNotTheAnswer) {
  const struct {
    const char* host;
    Datagrams (*before)(const ReceivedQuery&);
    const char* outcome;
  } cases[] = {
      {"wrong-id",
       [](const ReceivedQuery& query) {
         // The first two bytes are the id. A single wrong one is borne; the second would end the
         // query.
         std::string forged = query.Answer({"203.0.113.1"});
         forged[0] ^= 1;
         return Datagrams{{forged}};
       },
       "192.0.2.1"},
      {"late-answers-to-others",
       [](const ReceivedQuery& query) {
         std::string other = query.Answer({"203.0.113.1"});
         other[0] ^= 1;
         // The header takes 12 bytes and the first label's length one more, so this changes the
         // first letter of the name. Two wrong ids are borne here because the answers are about
         // another name, so they don't count as guesses at this query.
         other[13] ^= 1;
         return Datagrams{{other}, {other}};
       },
       "192.0.2.1"},
      {"strangers",
       [](const ReceivedQuery& query) {
         return Datagrams{{query.Answer({"203.0.113.1"}), true}, {"x", true}, {"x", true}};
       },
       "192.0.2.1"},
      {"failure", [](const ReceivedQuery& query) { return Datagrams{{query.Answer({}, 0, 2)}}; },
       "Not found"},
      {"short", [](const ReceivedQuery&) { return Datagrams{{"x"}}; }, "Not found"},
      {"cut",
       [](const ReceivedQuery& query) { return Datagrams{{query.Answer({}).substr(0, 14)}}; },
       "Not found"},
      {"unknown", [](const ReceivedQuery& query) { return Datagrams{{query.Answer({}, 0, 3)}}; },
       "Not found"},
  };
  for (const auto& test : cases) {
    const ScriptedDnsServer server([&](const ReceivedQuery& query) {
      Datagrams datagrams = test.before(query);
      // It goes last, so a client that stops at an earlier datagram doesn't get to see it.
      datagrams.push_back({query.Answer({"192.0.2.1"})});
      return datagrams;
    });
    EXPECT_EQ(Outcome(Resolve(test.host, {server.endpoint()})), test.outcome) << test.host;
  }
}

TEST_F(UdpClientTest, GoesOnToTheNextServerOnlyFromOneThatFailsOrIsSilent) {
  // What the first server says to its nth query for one family.
  using Script = Datagrams (*)(const ReceivedQuery&, int time);
  // A second server that is asked gets two queries, one for each family, so second_queries is 0 or
  // 2. The last number is the least time that the outcome must take, where it depends on waiting.
  const struct {
    const char* what;
    Script first;
    const char* outcome;
    std::size_t second_queries;
    std::uint64_t at_least_ms;
  } cases[] = {
      {"knows it", [](auto& query, int) { return Datagrams{{query.Answer({"192.0.2.1"})}}; },
       "192.0.2.1", 0, 0},
      {"knows that there is none",
       [](auto& query, int) { return Datagrams{{query.Answer({}, 0, 3)}}; }, "Not found", 0, 0},
      {"fails for IPv6",
       [](auto& query, int) {
         // Response code 2 is a server failure. For IPv6 alone it sends nobody to the next server,
         // as the IPv4 answer is enough; "fails for IPv4" below shows that the reverse isn't so.
         return Datagrams{{query.Answer({"192.0.2.1"}, 300, query.ipv6 ? 2 : 0)}};
       },
       "192.0.2.1", 0, 0},
      {"fails for IPv6 and knows that there is none",
       [](auto& query, int) { return Datagrams{{query.Answer({}, 0, query.ipv6 ? 2 : 3)}}; },
       "Not found", 0, 0},
      {"knows no IPv6 address, and is slow with the other",
       [](auto& query, int time) {
         // IPv6 is answered at once, and IPv4 at the fifth sending, which comes after 4 s or more.
         // One answered family shows that the server is alive, so the client keeps to it where a
         // wholly silent one is left after about 1 s.
         return query.ipv6 || time == 5 ? Datagrams{{query.Answer({"192.0.2.1"})}} : Datagrams();
       },
       "192.0.2.1", 0, 4000},
      {"knows no IPv6 address, and never tells the other",
       [](auto& query, int) { return query.ipv6 ? Datagrams{{query.Answer({})}} : Datagrams(); },
       "192.0.2.2", 2, 5000},
      {"refuses", [](auto& query, int) { return Datagrams{{query.Answer({}, 0, 5)}}; }, "192.0.2.2",
       2, 0},
      {"fails for IPv4",
       [](auto& query, int) { return Datagrams{{query.Answer({}, 0, query.ipv6 ? 0 : 2)}}; },
       "192.0.2.2", 2, 0},
      {"fails once",
       [](auto& query, int time) {
         // The first query of each family fails. The client turns to the second server rather than
         // trying this one again at once.
         return Datagrams{{query.Answer({"192.0.2.1"}, 300, time == 1 ? 2 : 0)}};
       },
       "192.0.2.2", 2, 0},
      {"is silent", [](auto&, int) { return Datagrams(); }, "192.0.2.2", 2, 1000}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    // Counts the queries of each family apart. An entry starts at 0 and is raised before use, so
    // the script sees 1 for the first query.
    std::map<bool, int> times;
    const ScriptedDnsServer first(
        [&](const ReceivedQuery& query) { return test.first(query, ++times[query.ipv6]); });
    const ScriptedDnsServer second(AnswerWith({"192.0.2.2"}));
    const Stopwatch watch;
    const Task<DnsResolveResult> resolve =
        Resolve("a.test", {first.endpoint(), second.endpoint()}, {}, kSkipCacheLookup);
    EXPECT_EQ(Outcome(resolve), test.outcome);
    EXPECT_GE(watch.ElapsedMilliseconds(), test.at_least_ms);
    EXPECT_EQ(second.queries(), test.second_queries);
    if (test.second_queries != 0) {
      EXPECT_EQ(GetResult(resolve).ttl, 30u);  // the first may be back by then
    }
  }
}

TEST_F(UdpClientTest, HearsAGoodServerBehindSilentAndDeadOnes) {
  const ScriptedDnsServer silent, good(AnswerWith({"192.0.2.1"}));
  // The temporary server is gone at the end of this statement, which leaves an endpoint where
  // nobody listens.
  const ip_endpoint_t closed = ScriptedDnsServer().endpoint();
  const ip_endpoint_t ipv6 = ParseIpEndpointOrThrow("[::1]:53");
  // Without a good server the dead ones must still lead to an end, though no time limit is set.
  EXPECT_EQ(Outcome(Resolve("a.test", {closed, ipv6})), "Not found");
  EXPECT_EQ(Outcome(Resolve("a.test", {silent.endpoint(), closed, ipv6, good.endpoint()})),
            "192.0.2.1");
  EXPECT_EQ(Outcome(Resolve("b.test", {closed, ipv6, good.endpoint()})), "192.0.2.1");
}

TEST_F(UdpClientTest, AsksOnceMoreWhoeverHasFailed) {
  const ScriptedDnsServer silent;
  for (const ip_endpoint_t& other : {ScriptedDnsServer().endpoint(), silent.endpoint()}) {
    std::map<bool, int> times;
    const ScriptedDnsServer server([&](const ReceivedQuery& query) {
      // The first query of each family fails and the next succeeds, so the address can only come
      // from a second round.
      return Datagrams{{query.Answer({"192.0.2.1"}, 300, ++times[query.ipv6] == 1 ? 2 : 0)}};
    });
    // The second pass asks for the same name, so it must not be answered from the cache.
    EXPECT_EQ(Outcome(Resolve("a.test", {other, server.endpoint()}, 5000, kSkipCacheLookup)),
              "192.0.2.1");
  }
}

// The first one needs 2 s, and the second one says something else meanwhile.
TEST_F(UdpClientTest, LetsTheFirstServersWordCount) {
  std::map<std::string, int> times;
  const ScriptedDnsServer slow([&](const ReceivedQuery& query) {
    // The bytes include the id and the type, so each query is counted by itself even though two
    // resolves run at once. The fourth sending is the one that gets an answer.
    return ++times[query.bytes] == 4 ? Datagrams{{query.Answer({"192.0.2.1"})}} : Datagrams();
  });
  const ScriptedDnsServer unaware(
      [](const ReceivedQuery& query) { return Datagrams{{query.Answer({}, 300, 3)}}; });
  const ScriptedDnsServer other(AnswerWith({"192.0.2.2"}));
  const auto behind = [&](const char* host, const ScriptedDnsServer& second) {
    return Resolve(host, {slow.endpoint(), second.endpoint()});
  };
  // When the second server says that there is no such name, the first one is still waited for, and
  // its answer keeps its full 300 s. When the second server gives an address, that is taken, but
  // for 30 s only, since the first might have said otherwise.
  const Task<DnsResolveResult> known = behind("known", unaware), doubtful = behind("other", other);
  EXPECT_EQ(Outcome(known), "192.0.2.1");
  EXPECT_EQ(GetResult(known).ttl, 300u);
  EXPECT_EQ(Outcome(doubtful), "192.0.2.2");
  EXPECT_EQ(GetResult(doubtful).ttl, 30u);
}

// Nobody knows anything of a dead domain, which tells nothing of the server.
TEST_F(UdpClientTest, AsksTheFirstServerFirstAgainAfterADeadName) {
  const ScriptedDnsServer first([](const ReceivedQuery& query) {
    return query.name == "dead" ? Datagrams() : Datagrams{{query.Answer({"192.0.2.1"})}};
  });
  const ScriptedDnsServer unaware(
      [](const ReceivedQuery& query) { return Datagrams{{query.Answer({}, 300, 3)}}; });
  EXPECT_EQ(Outcome(Resolve("dead", {first.endpoint(), unaware.endpoint()})), "Not found");
  // Had the silence about "dead" been held against the first server, the other one would be asked
  // first now, and it knows no name at all.
  EXPECT_EQ(Outcome(Resolve("a.test", {first.endpoint(), unaware.endpoint()})), "192.0.2.1");
}

// The second server has been asked by then, and is silent.
TEST_F(UdpClientTest, TakesALateAnswer) {
  std::map<bool, int> times;
  const ScriptedDnsServer silent, late([&](const ReceivedQuery&query) {
    // The fourth sending comes after the client has turned to the second server, so the sockets of
    // the first have to stay open meanwhile.
    return ++times[query.ipv6] == 4 ? Datagrams{{query.Answer({"192.0.2.1"})}} : Datagrams();
  });
  EXPECT_EQ(Outcome(Resolve("a.test", {late.endpoint(), silent.endpoint()})), "192.0.2.1");
  EXPECT_EQ(silent.queries(), 2u);
}

TEST_F(UdpClientTest, KeepsNoAnswerOfAFormerNetwork) {
  const ScriptedDnsServer half([](const ReceivedQuery& query) {
    return query.ipv6 ? Datagrams() : Datagrams{{query.Answer({"192.0.2.1"})}};
  });
  // The IPv6 query stays without an answer, so the resolve is still running when the answers are
  // forgotten, and its limit ends it with the IPv4 half.
  const Task<DnsResolveResult> resolve = Resolve("a.test", {half.endpoint()}, 1000);
  // Both queries must be out first, or the resolve might belong wholly to the time after
  // ForgetAnswers.
  WaitFor([&] { return half.queries() == 2; });
  client_->ForgetAnswers();
  // The caller still gets the address of the former network, but it isn't stored: the next resolve
  // has to ask the new server.
  EXPECT_EQ(Outcome(resolve), "192.0.2.1");
  const ScriptedDnsServer next(AnswerWith({"192.0.2.2"}));
  EXPECT_EQ(Outcome(Resolve("a.test", {next.endpoint()})), "192.0.2.2");
}

// None of them has a time limit either.
TEST_F(UdpClientTest, GetsOverLostDatagrams) {
  std::map<std::string, int> seen;
  const ScriptedDnsServer server([&](const ReceivedQuery& query) {
    const int time = ++seen[query.bytes];  // with its id
    if (query.name == "lossy" && time == 1) return Datagrams();
    if (query.name == "lossier" && time <= 2) return Datagrams();
    if (query.name == "no-ipv6" && query.ipv6) return Datagrams();
    return Datagrams{{query.Answer({"192.0.2.1", "2001:db8::1"})}};
  });
  // The three resolves run side by side, so each time measured below counts from the start of them
  // all. A lost datagram is sent again after 500 ms at the earliest.
  const Stopwatch watch;
  const Task<DnsResolveResult> lossy = Resolve("lossy", {server.endpoint()});
  const Task<DnsResolveResult> lossier = Resolve("lossier", {server.endpoint()});
  const Task<DnsResolveResult> no_ipv6 = Resolve("no-ipv6", {server.endpoint()});
  EXPECT_EQ(Outcome(lossy), "192.0.2.1 2001:db8::1");
  EXPECT_GE(watch.ElapsedMilliseconds(), 500u);
  EXPECT_EQ(Outcome(no_ipv6), "192.0.2.1");
  EXPECT_EQ(GetResult(no_ipv6).ttl, 30u);  // it may be a half of the truth
  // Without a limit of its own, the client waits at least 2 s for the missing family before it
  // settles for the other.
  EXPECT_GE(watch.ElapsedMilliseconds(), 2000u);
  EXPECT_EQ(Outcome(lossier), "192.0.2.1 2001:db8::1");
  // Three names with two families make 6. Repeats go out as well, but this count leaves them out.
  EXPECT_EQ(server.queries(), 6u);  // each again with the same id on the same socket
}

TEST_F(UdpClientTest, SendsAgainWhatTheSystemHasNoRoomFor) {
  const NetworkNamespace network;
  const auto queue = [&](const char* command) {
    // tc often lies in a directory that isn't in the path of an ordinary user.
    const std::string line = "PATH=$PATH:/usr/sbin:/sbin tc qdisc " + std::string(command);
    return network.entered() && std::system(line.c_str()) == 0;
  };
  // A queue of length 0 on the loopback device takes no packet, so sending fails on this side
  // instead of the datagram being lost on its way.
  if (!queue("add dev lo root pfifo limit 0")) GTEST_SKIP() << "No right to make a full queue";
  // A thread stays in the network namespace in which it was started, so the test needs a pool and
  // a client made after the change, not those of the fixture.
  const auto io = CreateIoContextThreadPool(services_.locator.get(), u"dns");
  const auto client = std::make_shared<AsyncDnsClientImpl>(services_.tracer.get(), io, nullptr);
  const ScriptedDnsServer server(AnswerWith({"192.0.2.1"}));
  const auto resolve =
      client->ResolveAsync("a.test", Always({server.endpoint()}), kUseCache, {}, {});
  // The queue is opened only when the client has come to reading, so the first sending has met the
  // full queue and the answer must be owed to a repeat.
  WaitFor([&] { return services_.tracer->Contains("Going to async read"); });
  EXPECT_TRUE(queue("del dev lo root"));
  EXPECT_EQ(Outcome(resolve), "192.0.2.1");
}

// Lowers the soft limit of the whole process to 64 descriptors while it lives. The hard limit is
// kept, so the destructor can raise the soft one again. Servers are made before it in these tests,
// as they need descriptors too.
class FewDescriptors {
 public:
  FewDescriptors() {
    getrlimit(RLIMIT_NOFILE, &usual_);
    const rlimit few{64, usual_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
  }
  ~FewDescriptors() { setrlimit(RLIMIT_NOFILE, &usual_); }

 private:
  rlimit usual_;
};

TEST_F(UdpClientTest, ResolvesManyNamesWithFewDescriptors) {
  const ScriptedDnsServer server(AnswerWith({"192.0.2.1"}));
  std::vector<Task<DnsResolveResult>> resolves;
  const FewDescriptors few;
  for (int count = 0; count < 500; ++count) {
    // Five resolves for each of 100 names, with two queries each, make up to 1000 queries at a
    // time. That is far more than 64 descriptors allow with a socket for each.
    const std::string host = "a" + std::to_string(count % 100);
    resolves.push_back(Resolve(host.c_str(), {server.endpoint()}, {}, kSkipCacheLookup));
  }
  for (const auto& resolve : resolves) EXPECT_EQ(Outcome(resolve), "192.0.2.1");
}

// They share sockets, which must give nobody more guesses. None of them has a time limit.
TEST_F(UdpClientTest, EndsAtTheSecondWrongIdInACrowdToo) {
  // Each query gets two forged ids. 40 resolves make 80 queries, more than there are descriptors,
  // so they can't have a socket each. If wrong ids were counted wrongly among those who share one,
  // some resolve would go on waiting instead of ending.
  const ScriptedDnsServer server([](const ReceivedQuery& query) {
    std::string forged = query.Answer({"203.0.113.1"});
    forged[0] ^= 1;
    return Datagrams{{forged}, {forged}};
  });
  std::vector<Task<DnsResolveResult>> resolves;
  const FewDescriptors few;
  while (resolves.size() < 40) resolves.push_back(Resolve("a.test", {server.endpoint()}));
  for (const auto& resolve : resolves) EXPECT_EQ(Outcome(resolve), "Not found");
}

// As some servers fail, with a header alone. It concerns none of those who share the socket.
TEST_F(UdpClientTest, TakesAHeaderForItsOwnQueryAlone) {
  const ScriptedDnsServer server([](const ReceivedQuery& query) {
    if (!query.ipv6) return Datagrams{{query.Answer({"192.0.2.1"})}};
    // The id, the two bytes of flags and eight zeros make a header of 12 bytes. There is no
    // question in it, so the id is all that tells whose query has failed. The code, 4, means "not
    // implemented", and the IPv4 answer is enough without this family.
    return Datagrams{{query.bytes.substr(0, 2) + "\x81\x84" + std::string(8, 0)}};
  });
  std::vector<Task<DnsResolveResult>> resolves;
  const FewDescriptors few;
  // Each resolve has its own name, so no answer in the cache can stand in for one that was lost.
  while (resolves.size() < 100) {
    resolves.push_back(
        Resolve(("a" + std::to_string(resolves.size())).c_str(), {server.endpoint()}));
  }
  for (const auto& resolve : resolves) EXPECT_EQ(Outcome(resolve), "192.0.2.1");
}

TEST_F(UdpClientTest, ReachesTheNextServerWithFewDescriptors) {
  const ScriptedDnsServer silent, good(AnswerWith({"192.0.2.1"}));
  const FewDescriptors few;
  std::vector<Task<DnsResolveResult>> resolves;
  // 80 queries wait for the silent server, which is more than there are descriptors. They must
  // still leave room for asking the good one.
  while (resolves.size() < 40) {
    resolves.push_back(Resolve(("a" + std::to_string(resolves.size())).c_str(),
                               {silent.endpoint(), good.endpoint()}));
  }
  for (const auto& resolve : resolves) EXPECT_EQ(Outcome(resolve), "192.0.2.1");
}

// None of them has a time limit.
TEST_F(UdpClientTest, GetsItsTurnBesideManyWithoutAnAnswer) {
  const ScriptedDnsServer server([](const ReceivedQuery& query) {
    return query.name == "good" ? Datagrams{{query.Answer({"192.0.2.1"})}} : Datagrams();
  });
  const FewDescriptors few;
  std::vector<Task<DnsResolveResult>> silent;
  while (silent.size() < 20) silent.push_back(Resolve("silent", {server.endpoint()}));
  // The 20 resolves before it have 40 queries that stay open, so this one must not have to wait
  // until they have given up.
  EXPECT_EQ(Outcome(Resolve("good", {server.endpoint()})), "192.0.2.1");
  // Ends the silent ones at once instead of letting them run through all their repeats.
  stop_.RequestStop();
  for (const auto& resolve : silent) EXPECT_EQ(Outcome(resolve), "Operation cancelled");
}

// Nothing that the host has done to its sockets may be lost with the address.
TEST_F(UdpClientTest, AsksFromTheNewAddressAfterAChangeOfNetwork) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "Takes the right to make networks";
  const auto io = CreateIoContextThreadPool(services_.locator.get(), u"dns");
  const auto client = std::make_shared<AsyncDnsClientImpl>(services_.tracer.get(), io, nullptr);
  // Does to each socket what a host might do, and remembers its descriptor, so that the server
  // below can see whether the option is still set.
  struct BindToDevice : Implements<IDnsSocketCallback> {
    result_t OnSocketCreated(const DnsSocketInfo* info) override {
      socket = info->socket;
      return setsockopt(socket, SOL_SOCKET, SO_BINDTODEVICE, "lo", 3) == 0 ? sOk : eAccessDenied;
    }
    // It is written where the client makes its sockets and read in the server's handler, which may
    // be different threads.
    std::atomic<int> socket = -1;
  };
  const auto sockets = MakeObject<BindToDevice>();
  client->SetSocketCallback(sockets.get());
  std::atomic<bool> moved = false;
  const ScriptedDnsServer server([&](const ReceivedQuery& query) {
    if (!moved) return Datagrams();
    char device[16] = "";
    socklen_t size = sizeof device;
    // The server is in the same process as the client, so it can look at the client's own socket.
    // "::2" in the outcome means that the socket is still bound to the device, and "::1" that the
    // binding is gone.
    if (query.ipv6) getsockopt(sockets->socket, SOL_SOCKET, SO_BINDTODEVICE, device, &size);
    return Datagrams{{query.Answer({"192.0.2.1", device == std::string("lo") ? "::2" : "::1"})}};
  });
  network.Ip("addr add 10.0.0.1/32 dev lo");
  network.Ip("route replace local 127.0.0.1 dev lo table local src 10.0.0.1");
  const auto resolve =
      client->ResolveAsync("a.test", Always({server.endpoint()}), kUseCache, {}, {});
  // Both queries must have left from the old address before it goes, or there would be no change
  // to get over. The server stays silent until then.
  WaitFor([&] { return server.queries() == 2; });
  moved = true;
  network.Ip("addr del 10.0.0.1/32 dev lo");
  network.Ip("route replace local 127.0.0.1 dev lo table local src 127.0.0.1");
  EXPECT_EQ(Outcome(resolve), "192.0.2.1 ::2");
}

TEST_F(UdpClientTest, EndsAtItsLimitWithWhatHasCome) {
  const ScriptedDnsServer silent, half([](const ReceivedQuery&query) {
    return query.ipv6 ? Datagrams() : Datagrams{{query.Answer({"192.0.2.1"})}};
  });
  const Stopwatch watch;
  // A silent server is left after 1000 ms at the earliest, so at 700 ms the second one hasn't been
  // asked yet. That is why it has seen nothing but the two queries about b.test.
  const Task<DnsResolveResult> nothing =
      Resolve("a.test", {silent.endpoint(), half.endpoint()}, 700);
  // The limit comes before the 2 s that the client would wait for IPv6 by itself, and the IPv4
  // half isn't thrown away.
  EXPECT_EQ(Outcome(Resolve("b.test", {half.endpoint()}, 1500)), "192.0.2.1");
  EXPECT_EQ(Outcome(nothing), "Not found");
  EXPECT_GE(watch.ElapsedMilliseconds(), 700u);
  EXPECT_EQ(half.queries(), 2u);  // about b.test
}

TEST_F(UdpClientTest, EndsWithItsToken) {
  const ScriptedDnsServer silent;
  const Task<DnsResolveResult> resolve = Resolve("a.test", {silent.endpoint()});
  // Waiting for both queries makes sure that the stop meets a resolve that is listening, not one
  // that hasn't begun.
  WaitFor([&] { return silent.queries() == 2; });
  stop_.RequestStop();
  EXPECT_EQ(Outcome(resolve), "Operation cancelled");
}

TEST(MergeResolveResults, GivesEachAddressOnceWithTheSmallestTtl) {
  const ip_t one = ParseIpAddressOrThrow("1.1.1.1"), two = ParseIpAddressOrThrow("2.2.2.2");
  const DnsResolveResult merged =
      MergeResolveResults({{{{one}, 300}, {}, false}, {{{one, two}, 60}, {}, false}});
  EXPECT_EQ(Join(ToString(merged.addresses)), "1.1.1.1 2.2.2.2");
  EXPECT_EQ(merged.ttl, 60u);
}

TEST_F(UdpClientTest, SendsNothingWhenTheHostForbidsASocket) {
  struct SecondIsForbidden : Implements<IDnsSocketCallback> {
    result_t OnSocketCreated(const DnsSocketInfo* info) override {
      // The descriptor must already be closed on exec when the host sees it, so that a program
      // started meanwhile doesn't inherit it.
      EXPECT_EQ(fcntl(info->socket, F_GETFD), FD_CLOEXEC);
      return ++sockets == 2 ? eAccessDenied : sOk;
    }
    int sockets = 0;
  };
  client_->SetSocketCallback(MakeObject<SecondIsForbidden>().get());
  const ScriptedDnsServer server(AnswerWith({"192.0.2.1"}));
  // The first socket is allowed and the second forbidden, which fails the whole resolve before
  // either query is sent. The two queries counted at the end are those of the next resolve, whose
  // sockets are allowed again.
  EXPECT_EQ(Outcome(Resolve("a.test", {server.endpoint()})), "Access denied");
  EXPECT_EQ(Outcome(Resolve("a.test", {server.endpoint()})), "192.0.2.1");
  EXPECT_EQ(server.queries(), 2u);
}

TEST_F(UdpClientTest, TellsTheHostOfEachSocketOnce) {
  struct Counter : Implements<IDnsSocketCallback> {
    result_t OnSocketCreated(const DnsSocketInfo*) override { return ++sockets, sOk; }
    std::ptrdiff_t sockets = 0;
  };
  const auto counter = MakeObject<Counter>();
  client_->SetSocketCallback(counter.get());
  const ScriptedDnsServer server(AnswerWith({"192.0.2.1"}));
  const FewDescriptors few;
  std::vector<Task<DnsResolveResult>> resolves;
  // 80 queries under the low limit make the client share sockets, and a shared one must not be
  // reported again for each query.
  while (resolves.size() < 40) {
    resolves.push_back(Resolve("a.test", {server.endpoint()}, {}, kSkipCacheLookup));
  }
  for (const auto& resolve : resolves) EXPECT_EQ(Outcome(resolve), "192.0.2.1");
  const auto tells = [](const CollectingTracer::Line& line) {
    return line.text.ends_with(" socket callback was called");
  };
  // The client writes a line for each call of the callback, so the two counts have to agree.
  EXPECT_EQ(std::ranges::count_if(services_.tracer->lines(), tells), counter->sockets);
}

class SystemResolverTest : public ResolverTest {
 protected:
  Task<DnsResolveResult> Resolve(string_view_t host, TimeLimit timeout = {}) {
    return ResolveWithSystemResolver(services_.tracer, io_, host, stop_.GetToken(), timeout);
  }
};

TEST_F(SystemResolverTest, GivesWhatTheSystemDoesInItsOrder) {
  addrinfo hints{}, *entries = nullptr;
  // The expected list comes straight from getaddrinfo. Naming one socket type gives each address
  // once instead of once for each type.
  hints.ai_flags = AI_ADDRCONFIG;
  hints.ai_socktype = SOCK_DGRAM;
  ASSERT_EQ(getaddrinfo("localhost", nullptr, &hints, &entries), 0);
  vector_t<string_t> expected;
  for (const addrinfo* entry = entries; entry; entry = entry->ai_next) {
    char text[NI_MAXHOST];
    // Asks for the address as a number, so no name is looked up for it.
    getnameinfo(entry->ai_addr, entry->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    expected.push_back(text);
  }
  freeaddrinfo(entries);

  std::vector<Task<DnsResolveResult>> resolves;
  while (resolves.size() < 200) resolves.push_back(Resolve("localhost"));
  for (const auto& resolve : resolves) EXPECT_EQ(Outcome(resolve), Join(expected));
  // getaddrinfo tells no time to live, so the answer is given as one that may not be kept.
  EXPECT_EQ(GetResult(resolves.front()).ttl, 0u);
  EXPECT_EQ(Outcome(Resolve("::1")), "::1");
}

// The system refuses these without asking a server.
TEST_F(SystemResolverTest, FailsWithTheSystemsError) {
  // The length of 11 takes in the zero byte and the x behind "localhost". A name cut at the zero
  // would be found, so the error shows that the whole of it was looked at.
  for (const string_view_t host :
       {string_view_t("a..b"), string_view_t(""), {"localhost\0x", 11}}) {
    EXPECT_THROW(GetResult(Resolve(host)), network_services::BoostErrorCodeException);
  }
}

TEST_F(SystemResolverTest, AsksNobodyElseForThisMachine) {
  EXPECT_EQ(Outcome(Resolve("a.localhost")), Outcome(Resolve("localhost")));
}

// Holds up lookup threads, as a system resolver that doesn't return would. The latch opens in the
// destructor, and until then each lookup that has begun stays in Perform.
class StuckLookups {
 public:
  explicit StuckLookups(int count) {
    while (count-- > 0) StartLookup(std::make_shared<Stuck>(state_));
  }
  ~StuckLookups() { state_->release.count_down(); }

  void Abandon() const {
    // The flag is set before the call, so that whoever looks at the lookups because of it finds
    // them abandoned.
    state_->abandoned = true;
    OnLookupAbandoned();
  }

 private:
  // Shared by pointer, because a lookup may still be using the latch after the StuckLookups object
  // is gone.
  struct State {
    std::latch release{1};
    std::atomic<bool> abandoned = false;
  };
  struct Stuck : Lookup {
    explicit Stuck(std::shared_ptr<State> shared) : state(std::move(shared)) {}
    // After the release, those still in the queue count as abandoned too, so they needn't be
    // started at all.
    bool IsAbandoned() const override { return state->abandoned || state->release.try_wait(); }
    void Perform() override { state->release.wait(); }
    void Deliver() override {}
    const std::shared_ptr<State> state;
  };

  const std::shared_ptr<State> state_ = std::make_shared<State>();
};

TEST_F(SystemResolverTest, ReleasesItsCallerWhileTheSystemIsStuck) {
  // With 256 lookups that don't end, the callers below can't count on a thread. The limit and the
  // token must release them without one.
  const StuckLookups stuck(256);
  const Task<DnsResolveResult> unlimited = Resolve("localhost");
  EXPECT_EQ(Outcome(Resolve("localhost", 50)), "Not found");
  stop_.RequestStop();
  EXPECT_EQ(Outcome(unlimited), "Operation cancelled");
  // The token has been stopped already, and that comes before the answer that an address would
  // give by itself.
  EXPECT_EQ(Outcome(Resolve("127.0.0.1")), "Operation cancelled");
}

TEST_F(SystemResolverTest, IsNotHeldUpByLookupsThatWereGivenUp) {
  // Taken before anything is stuck, as the measure for the outcomes below.
  const std::string found = Outcome(Resolve("localhost"));
  const StuckLookups stuck(1000);
  const Task<DnsResolveResult> waiting = Resolve("localhost");
  // This wakes none of the lookups that are already in Perform; they wait until the end of the
  // test. The waiting lookup therefore has to get through while those threads are still held.
  stuck.Abandon();
  EXPECT_EQ(Outcome(waiting), found);
  EXPECT_EQ(Outcome(Resolve("localhost")), found);
}

}  // namespace
}  // namespace dns_client
