/*
 * Runs the DNS client, its lazy wrapper and the logic behind them against scripted servers on
 * local ports, and compares the addresses handed out as well as the number of queries sent. A
 * lookup that reaches a server costs two queries, one for each address family, so an unchanged
 * count means that the cache answered. Tests put the system's server into the locator before they
 * make a client, then change servers, network, settings or clock under it. The BlockingTest cases
 * choose between the system's servers and those of the settings by the answer for a check name.
 * The last test reads a resolver file directly, with a clock of its own.
 */
#include "dns_client/service/dns_server_list.h"
#include "dns_client/service/host_resolver.h"
#include "dns_client_fixture.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "support/network_namespace.h"
#include "support/temporary_folder.h"

namespace dns_client {
namespace {

using namespace oxu;
using namespace std::chrono_literals;
using testing::ElementsAre;
using Datagrams = std::vector<ScriptedDnsServer::Datagram>;

std::string AddressOf(const ScriptedDnsServer& server) {
  return "127.0.0.1:" + std::to_string(server.port());
}

using DnsClientTest = DnsClientFixture;

TEST_F(DnsClientTest, AnswersCallersThatWait) {
  const ScriptedDnsServer system(AnswerWith({"192.0.2.1", "2001:db8::1"}, 77));
  const ScriptedDnsServer custom(AnswerWith({"192.0.2.2"})), silent;
  UseAsSystemServer(system);
  const ObjectPtr<IHostResolver5> clients[] = {MakeClient(), Object<HostResolver>::New(locator())};

  for (const auto& client : clients) {
    // Both clients ask the same server, so the counts are taken relative to the start of each
    // round.
    const std::size_t before = system.queries();
    // The old entry must be gone from the result, which shows that the output is replaced and not
    // appended to.
    vector_t<string_t> texts = {"stale"};
    EXPECT_EQ(client->ResolveHost("a.test", &texts), sOk);
    EXPECT_EQ(client->ResolveHostWithTimeout("a.test", &texts, 5000), sOk);
    EXPECT_EQ(Join(texts), "192.0.2.1 2001:db8::1");
    // Two lookups but only two queries, one for each family: the second lookup was answered from
    // the cache.
    EXPECT_EQ(system.queries(), before + 2);

    std::uint32_t ttl = 0;
    EXPECT_EQ(client->ResolveHostAddressTtlWithTimeout("a.test", 5000, &texts, &ttl), sOk);
    EXPECT_EQ(ttl, 77u);
    // Asking for the time to live goes to the server again although the answer is cached, so the
    // count rises from 2 to 4.
    EXPECT_EQ(system.queries(), before + 4);

    vector_t<ip_t> addresses;
    const auto on = [&](const ScriptedDnsServer& server, std::uint32_t timeout) {
      return client->ResolveHostOnDnsServersWithTimeout("b.test", DnsServers{server.endpoint()},
                                                        &addresses, timeout);
    };
    // Running out of time is reported as eNotFound, not as a code of its own.
    EXPECT_EQ(on(silent, 20), eNotFound);
    EXPECT_EQ(on(custom, 5000), sOk);
    EXPECT_THAT(ToString(addresses), ElementsAre("192.0.2.2"));
  }
  // The test calls only methods that wait, so this line shows that they pass through ResolveAsync.
  EXPECT_TRUE(
      services_.tracer->Contains("dnsclnt\t-> ResolveAsync 'a.test' 0 with timeout 6000ms"));
}

// A waiting call on the client's own thread would wait for work that only this thread can do. It
// has to fail at once, while the same call from a thread of another pool is allowed.
TEST_F(DnsClientTest, NeverWaitsForItself) {
  struct Reentering : Implements<IDnsSocketCallback> {
    result_t OnSocketCreated(const DnsSocketInfo*) override {
      vector_t<string_t> addresses;
      return client->ResolveHost("b.test", &addresses);
    }
    // A plain pointer set after construction, since the client needs the callback first. It holds
    // no reference, so the two don't keep each other alive.
    IHostResolver* client = nullptr;
  };
  const ScriptedDnsServer system(AnswerWith({"192.0.2.1"}));
  UseAsSystemServer(system);
  const auto callback = MakeObject<Reentering>();
  const auto reentered = Object<PplxDnsClient>::New(locator(), callback.get());
  callback->client = reentered.get();
  // The inner call fails inside the callback, and its code comes out as the end of the outer
  // lookup.
  EXPECT_EQ(Resolve(*reentered, "a.test"), "Invalid state");

  const auto client = MakeClient();
  const auto other_thread = CreateIoContextThreadPool(locator(), u"other");
  const auto block = [&] {
    vector_t<string_t> addresses;
    return ReadyTask(client->ResolveHost("a.test", &addresses));
  };
  EXPECT_EQ(GetResult(RunOn(*other_thread, block)), sOk);
}

// A lookup must end in every state it can hang in: without a check, during a check with no other
// servers, and during a check with a silent server as the alternative.
TEST_F(DnsClientTest, EndsResolvesWithTheirTokenAndWithItself) {
  const ScriptedDnsServer silent;
  UseAsSystemServer(silent);
  for (const ConstructParameters& settings :
       {ConstructParameters(), WithBlockingCheck({}), WithBlockingCheck({AddressOf(silent)})}) {
    auto client = MakeClient(settings);
    const CancellationSource stop;
    const auto stopped = client->ResolveAsync("a.test", kUseCache, stop.GetToken(), {});
    const auto orphan = client->ResolveAsync("a.test", kUseCache, {}, {});
    // This one ends by its own 20 ms limit while the two lookups for the same name go on waiting.
    EXPECT_EQ(Resolve(*client, "a.test", 20), "Not found");
    stop.RequestStop();
    EXPECT_EQ(Outcome(stopped), "Operation cancelled");
    // Destroying the client has to complete the lookup still under way, or whoever waits for its
    // task would wait for good.
    client.reset();
    EXPECT_EQ(Outcome(orphan), "Not found");
  }
}

TEST_F(DnsClientTest, HandsOutTheFamiliesThatAreAllowed) {
  const ScriptedDnsServer system(AnswerWith({"192.0.2.1", "2001:db8::1"}));
  UseAsSystemServer(system);
  ConstructParameters settings;
  settings.enableDnsBlockingCheck = false;
  // The first number is a set of families for normal times, 1 for IPv4 and 2 for IPv6, and the
  // second the set for blocked times. With the check off, the first applies. "V4" has to match
  // "v4", so case doesn't count.
  settings.configSettings.emplace().hostIpUsage = {{"V4", 1, 3}, {"v6", 2, 3}, {"none", 0, 3}};
  const auto client = MakeClient(settings);

  EXPECT_EQ(Resolve(*client, "v4"), "192.0.2.1");
  EXPECT_EQ(Resolve(*client, "v6"), "2001:db8::1");
  // No family allowed is a success with an empty list, not a failure.
  EXPECT_EQ(Resolve(*client, "none"), "");
  // The client isn't made anew between these steps, so the flag has to be read again for later
  // lookups.
  services_.flags->Set("DnsClient.Config.DisableIpv6", "false");
  EXPECT_EQ(Resolve(*client, "other"), "192.0.2.1 2001:db8::1");
  services_.flags->Set("DnsClient.Config.DisableIpv6", "true");
  EXPECT_EQ(Resolve(*client, "other"), "192.0.2.1");
  // The flag takes IPv6 away from the set that the settings allow, and here nothing is left.
  EXPECT_EQ(Resolve(*client, "v6"), "");
}

TEST_F(DnsClientTest, ForgetsTheAnswersOfFormerServers) {
  using namespace network_services;
  // Keeps the one subscriber that the client registers, so the test can send it events and see at
  // the end that it has unsubscribed.
  struct Network : Implements<INetworkInfoProvider> {
    result_t Subscribe(INetworkStatusEvents* added) override {
      subscriber = ObjectPtr(added);
      return sOk;
    }
    result_t Unsubscribe(INetworkStatusEvents*) override {
      subscriber.reset();
      return sOk;
    }
    ObjectPtr<INetworkStatusEvents> subscriber;
  };
  // Atomic because the server's script may read it on another thread while the test changes it.
  std::atomic<const char*> address = "192.0.2.1";
  const ScriptedDnsServer home(
      [&](const ReceivedQuery& query) { return Datagrams{{query.Answer({address.load()})}}; });
  const ScriptedDnsServer office(AnswerWith({"192.0.2.2"}));
  const auto list = UseAsSystemServer(home);
  const auto network = MakeObject<Network>();
  Provide<INetworkInfoProvider>(network);
  auto client = MakeClient();

  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.1");
  list->MoveTo(office.port());
  // Moving the list alone changes nothing: the answer is still cached and the client hasn't been
  // told.
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.1");
  network->subscriber->OnNetworkStatusChanged({kConnectedLocal});
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.2");
  list->MoveTo(home.port());
  // An explicit refresh has the same effect as the network event: the list is read again and the
  // old answer dropped.
  client->RefreshDnsServersList();
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.1");

  // A network whose server has the same address.
  address = "192.0.2.3";
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.1");
  // The list reads the same as before, yet the event must still drop the answers, as another
  // network can have other data behind an equal address.
  network->subscriber->OnNetworkStatusChanged({kConnectedInternet});
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.3");

  client.reset();
  EXPECT_FALSE(network->subscriber);
}

TEST_F(DnsClientTest, ForgetsItsAnswersWithTheNetworkAlone) {
  // Comes before the server and the client, because a socket belongs to the namespace of the
  // thread that opens it.
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  network.AddLink("t0");
  const ScriptedDnsServer server(AnswerWith({"192.0.2.1"}));
  UseAsSystemServer(server);
  const auto client = MakeClient();
  std::size_t queries = 0;
  // Each command is paired with whether the client must ask again afterwards. Changed addresses
  // and a default route count as another network; a route to one subnet, or a link that has no
  // address yet, doesn't.
  for (const auto& [command, another] : {std::pair("addr add 192.0.2.5/24 dev t0", true),
                                         {"route add 203.0.113.0/24 dev t0", false},
                                         {"route add default via 192.0.2.9", true},
                                         {"link add far0 up type bridge", false},
                                         {"addr add 10.8.0.2/24 dev far0", true},
                                         {"addr del 192.0.2.5/24 dev t0", true}}) {
    // Fills the cache, so that the count read next can rise only through a lookup made after the
    // command.
    EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.1");
    queries = server.queries();
    network.Ip(command);
    EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.1");
    // The address is the same in both cases, so only the count tells a cached answer from a fresh
    // one.
    EXPECT_EQ(server.queries() > queries, another) << command;
  }
}

TEST_F(DnsClientTest, AsksNewServersWhileFormerOnesAreSilent) {
  const ScriptedDnsServer silent, office(AnswerWith({"192.0.2.2"}));
  const auto list = UseAsSystemServer(silent);
  const auto client = MakeClient();
  const auto resolve = client->ResolveAsync("a.test", kUseCache, {}, {});
  // Both queries have to be at the silent server before the list moves; otherwise the lookup might
  // start with the new server and prove nothing.
  WaitFor([&] { return silent.queries() == 2; });
  list->MoveTo(office.port());
  client->RefreshDnsServersList();
  EXPECT_EQ(Outcome(resolve), "192.0.2.2");
}

TEST_F(DnsClientTest, KeepsAndTracesItsSettings) {
  const ScriptedDnsServer silent;
  UseAsSystemServer(silent);
  ConstructParameters settings = WithBlockingCheck({}), read;
  settings.configSettings->staticDnsResolveTable = {{"fixed.test", {"192.0.2.9"}}};
  const auto lazy = Object<HostResolver>::New(locator());
  ASSERT_EQ(lazy->SetSettings(settings), sOk);
  // The test never set this value, so the trace shows the default of 60 seconds filled in.
  EXPECT_TRUE(services_.tracer->Contains(R"("staticDnsResolveTableRecordsTtl":60)"));
  ASSERT_EQ(lazy->GetSettings(&read), sOk);
  EXPECT_EQ(read, settings);
  // Storing and reading settings must not create the inner client; the first lookup does that.
  EXPECT_FALSE(services_.tracer->Contains("PplxDnsClient"));

  // The system's server is silent, so an answer within 10 ms can only come from the static table.
  EXPECT_EQ(Resolve(*lazy, "fixed.test", 10), "192.0.2.9");
  Provide<IJsonStorageFactory>({});
  EXPECT_EQ(lazy->SetSettings({}), eNoInterface);
  EXPECT_TRUE(services_.tracer->Contains("Failed to get oxu::IJsonStorageFactory"));
  // The failed call must leave the former settings in force: the empty ones would have lost this
  // entry.
  EXPECT_EQ(Resolve(*lazy, "fixed.test", 10), "192.0.2.9");
}

using BlockingTest = DnsClientFixture;

TEST_F(BlockingTest, ChoosesItsServersByTheCheck) {
  // Answers the check name with the address on the white list, so the system's servers pass the
  // check.
  const ScriptedDnsServer honest([](const ReceivedQuery& query) {
    return Datagrams{{query.Answer({query.name == "check.test" ? "192.0.2.53" : "192.0.2.1"})}};
  });
  // Gives one address for whatever name is asked, the check name included, so the check fails.
  const ScriptedDnsServer lying(AnswerWith({"203.0.113.1"})), empty(AnswerWith({})), silent;
  const ScriptedDnsServer good(AnswerWith({"192.0.2.2", "2001:db8::2"}));
  const char* const kAlternative = "192.0.2.2 2001:db8::2";

  const struct {
    const char* what;
    const ScriptedDnsServer& system;
    void (*change)(ConstructParameters&);
    const char* outcome;
  } cases[] = {
      {"not blocked", honest, [](auto&) {}, "192.0.2.1"},
      {"false answers", lying, [](auto&) {}, kAlternative},
      {"no addresses", empty, [](auto&) {}, kAlternative},
      {"the other white list", lying,
       [](auto& settings) { settings.whiteListedIpForCheckBlocking = "203.0.113.1"; },
       "203.0.113.1"},
      {"switched off", lying, [](auto& settings) { settings.enableDnsBlockingCheck = false; },
       "203.0.113.1"},
      {"no host", lying, [](auto& settings) { settings.configSettings->hostName.clear(); },
       "203.0.113.1"},
      {"no list", lying, [](auto& settings) { settings.configSettings->ipWhiteList.clear(); },
       "203.0.113.1"},
      {"no servers", lying, [](auto& settings) { settings.configSettings->dnsServerInfo.clear(); },
       "203.0.113.1"},
      {"none that knows the name", lying,
       [](auto& settings) { settings.configSettings->dnsServerInfo.resize(1); }, "Not found"},
      {"the families of blocked times", lying,
       [](auto& settings) {
         // Blocked times use the second number, 2, so only the IPv6 address of the good server is
         // left.
         settings.configSettings->hostIpUsage = {{"a.test", 1, 2}};
       },
       "2001:db8::2"},
  };
  for (const auto& test : cases) {
    UseAsSystemServer(test.system);
    // The usable server comes last on purpose: an empty answer, silence and text that is no
    // address must not keep the lookup from reaching it.
    ConstructParameters settings =
        WithBlockingCheck({AddressOf(empty), AddressOf(silent), "nonsense", AddressOf(good)});
    test.change(settings);
    EXPECT_EQ(Resolve(*MakeClient(settings), "a.test"), test.outcome) << test.what;
  }
}

// The false answer is cached before the check is switched on. It must not be handed out
// afterwards, and the good server's answer is then cached in its turn: two queries serve two
// lookups.
TEST_F(BlockingTest, KeepsFalseAndTrueAnswersApart) {
  const ScriptedDnsServer lying(AnswerWith({"203.0.113.1"})), good(AnswerWith({"192.0.2.2"}));
  UseAsSystemServer(lying);
  const auto client = MakeClient();
  EXPECT_EQ(Resolve(*client, "a.test"), "203.0.113.1");
  client->SetSettings(WithBlockingCheck({AddressOf(good)}));
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.2");
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.2");
  EXPECT_EQ(good.queries(), 2u);
}

TEST_F(BlockingTest, ChecksOnceInAMinuteAndNetwork) {
  const ScriptedDnsServer lying(AnswerWith({"203.0.113.1"})), good(AnswerWith({"192.0.2.2"}));
  UseAsSystemServer(lying);
  const auto io = CreateIoContextThreadPool(locator(), u"dns");
  const auto udp = std::make_shared<AsyncDnsClientImpl>(nullptr, io, nullptr);
  // The parts are put together by hand, since the logic has to be given the test's clock.
  const ResolverParts parts{{},
                            io,
                            std::make_shared<DnsServerListWatcher>(locator(), nullptr, udp),
                            udp,
                            {locator(), nullptr, io},
                            {}};
  AsyncHostResolverConfigLogic::Time now;
  const auto logic = std::make_shared<AsyncHostResolverConfigLogic>(
      parts, WithBlockingCheck({AddressOf(good)}), [&] { return now; });
  const string_t host = "a.test";
  // Moves the clock and starts five lookups before waiting for any, so that they have to share a
  // check. The lying server sees only the check's queries, two each, so half its count is the
  // number of checks so far.
  const auto checks_after = [&](std::chrono::milliseconds time) {
    now += time;
    std::vector<Task<DnsResolveResultWithMode>> resolves;
    while (resolves.size() < 5) {
      resolves.push_back(RunOn(*io, [&] { return logic->Resolve(host, kUseCache, {}); }));
    }
    for (const auto& resolve : resolves) EXPECT_TRUE(GetResult(resolve).usedBlockingMode);
    return lying.queries() / 2;
  };
  EXPECT_EQ(checks_after(0ms), 1u);
  // 59999 ms after the first check its result still holds; one more millisecond makes the full
  // minute and brings the second check.
  EXPECT_EQ(checks_after(59999ms), 1u);
  EXPECT_EQ(checks_after(1ms), 2u);
  udp->ForgetAnswers();  // in another network all may be well
  EXPECT_EQ(checks_after(0ms), 3u);
}

TEST_F(BlockingTest, PrefersTheStaticTable) {
  const ScriptedDnsServer system([](const ReceivedQuery& query) {
    return Datagrams{{query.Answer({query.name == "known.test" ? "192.0.2.1" : ""})}};
  });
  UseAsSystemServer(system);
  ConstructParameters settings = WithBlockingCheck({});
  // The table wins over a server that knows the name, ignores case and leaves out "bad", which is
  // no address, without losing the rest of the entry.
  settings.configSettings->staticDnsResolveTable = {{"KNOWN.test", {"192.0.2.8", "bad", "::8"}},
                                                    {"unknown.test", {"192.0.2.9"}}};
  const auto client = MakeClient(settings);
  EXPECT_EQ(Resolve(*client, "known.test"), "192.0.2.8 ::8");
  EXPECT_EQ(GetResult(client->ResolveAsync("unknown.test", kUseCache, {}, {})).ttl, 60u);
  EXPECT_EQ(Resolve(*client, "other.test"), "Not found");
}

TEST(DnsServerList, ReadsTheFileAgainWhenItHasChangedOrIsOld) {
  const TemporaryFolder folder;
  DnsServerList::Time now;
  const auto list = MakeObject<DnsServerList>(nullptr, folder.Name("conf"), [&] { return now; });
  // Puts the change flag and the endpoints into one text, so "same" means that the list didn't
  // report a change since the last call.
  const auto get = [&] {
    vector_t<DnsServerAddress> servers;
    bool changed = false;
    list->GetDnsServers(&servers, &changed);
    std::string text = changed ? "changed" : "same";
    for (const ip_endpoint_t& server : ToDnsServerEndpoints(servers)) {
      text.append(" ").append(ToFixedString(server));
    }
    return text;
  };
  // With no file there yet, the list falls back to the local host, and this isn't reported as a
  // change.
  EXPECT_EQ(get(), "same 127.0.0.1:53");
  folder.Write("conf",
               "# nameserver 192.0.2.9\nsearch test\nnameserver 127.0.0.53\r\nnameserver ::1\n"
               "nameserver\nnameserver\t192.0.2.1# the router");
  // Comments, a line without an address and the IPv6 server are passed over, while a carriage
  // return, a tab, a comment right behind the address and a missing last line break do no harm.
  EXPECT_EQ(get(), "changed 127.0.0.53:53 192.0.2.1:53");
  folder.Write("conf", "nameserver ::1\n");
  // A file that names only an IPv6 server yields no endpoint at all; the fallback to the local
  // host is for files that name no server, as at the end of this test.
  EXPECT_EQ(get(), "changed");
  folder.Write("conf", "nameserver 192.0.2.2\n");
  EXPECT_EQ(get(), "changed 192.0.2.2:53");
  EXPECT_EQ(get(), "same 192.0.2.2:53");

  // A change that can't be seen.
  const auto replace_unseen = [&](const char* content) {
    const auto written = std::filesystem::last_write_time(folder.path() / "conf");
    folder.Write("conf", content);
    std::filesystem::last_write_time(folder.path() / "conf", written);
  };
  replace_unseen("nameserver 192.0.2.3\n");
  // 299900 ms and then 100 ms make five minutes, the age at which the file is read again even if
  // it looks unchanged.
  now += 299900ms;
  EXPECT_EQ(get(), "same 192.0.2.2:53");
  now += 100ms;
  EXPECT_EQ(get(), "changed 192.0.2.3:53");
  replace_unseen("nameserver 192.0.2.4\n");
  list->ClearCachedSystemDnsServers();
  EXPECT_EQ(get(), "changed 192.0.2.4:53");

  std::filesystem::remove(folder.path() / "conf");
  // A file that has vanished keeps the last known servers instead of bringing the fallback back.
  EXPECT_EQ(get(), "same 192.0.2.4:53");
  folder.Write("conf", "search test\n");
  EXPECT_EQ(get(), "changed 127.0.0.1:53");
}

}  // namespace
}  // namespace dns_client
