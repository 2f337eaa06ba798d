/*
 * Compares what the adapter listing and the change events report with a kernel network set up for
 * the test. Tests run ip commands in a network namespace of their own, then read the adapters
 * directly or wait for a listener to log what it saw. The kernel and the events object work at
 * their own pace, so tests wait for a logged value or a trace line before they check that nothing
 * else came.
 */
#include "network_services/network_info/network_configuration_events.h"

#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/time.h>

#include <csignal>
#include <fstream>

#include "../event_log.h"
#include "machine_services.h"
#include "network_services/network_info/network_interface.h"
#include "support/network_namespace.h"
#include "support/pool_fixture.h"
#include "support/temporary_folder.h"

namespace network_services {
namespace {

using namespace oxu;
using testing::ElementsAre;

// Looks at the description, which holds the link's name; the name field holds a GUID. Throws if
// there is no such link.
NetworkAdapter AdapterNamed(string_view_t name) {
  for (NetworkAdapter& adapter : EnumerateAdapters()) {
    if (string_view_t(adapter.description) == name) return adapter;
  }
  throw std::runtime_error("No such adapter");
}

// Gives the addresses first and then the gateways, each in the order of the configuration. An
// absent configuration throws at value(), before the gateways are read.
template <class Configuration>
std::vector<std::string> Texts(const optional_t<Configuration>& configuration) {
  std::vector<std::string> texts;
  for (const auto& entry : configuration.value().networks) {
    texts.emplace_back(network::IpNetworkToString(entry));
  }
  for (const auto& gateway : configuration->defaultGateways) {
    texts.push_back("via " + std::string(ToString(ip_t(gateway.address))));
  }
  return texts;
}

TEST(NetworkInterfaceTest, ListsWhatTheKernelHas) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  network.AddLink("t0");
  // Several of these routes must leave no trace in the result: the repeated gateway with metric 9,
  // the default route of table 7 and the route that is not a default one. With nodad the IPv6
  // address is usable without the check for duplicates.
  for (const char* command :
       {"link set t0 address 02:00:00:00:0a:0b", "addr add 192.0.2.5/24 dev t0",
        "addr add 198.51.100.1 peer 198.51.100.2 dev t0", "addr add 2001:db8::5/64 dev t0 nodad",
        "route add default nexthop via 192.0.2.1 nexthop via 192.0.2.2",
        "route add default via 192.0.2.1 metric 9", "route add default via 192.0.2.3 table 7",
        "route add 203.0.113.0/24 via 192.0.2.4", "-6 route add default via 2001:db8::1",
        "link add t1 mtu 1000 type veth peer name t1p"}) {
    network.Ip(command);
  }
  WaitFor([] { return AdapterNamed("t0").enabled; });

  const NetworkAdapter link = AdapterNamed("t0");
  EXPECT_EQ(link.interfaceType, 6u);
  EXPECT_EQ(link.physicalAddress.value(), (mac48_address_t{{{2, 0, 0, 0, 0x0a, 0x0b}}}));
  // An address with a peer is listed as the link's own address with a prefix of 32, and both next
  // hops of the default route count as gateways.
  EXPECT_THAT(Texts(link.ipv4),
              ElementsAre("192.0.2.5/24", "198.51.100.1/32", "via 192.0.2.1", "via 192.0.2.2"));
  EXPECT_THAT(Texts(link.ipv6),
              ElementsAre("2001:db8::5%" + std::to_string(link.index) + "/64", "via 2001:db8::1"));

  // Its packets are too short for IPv6.
  const NetworkAdapter down = AdapterNamed("t1");
  // Nothing has set this link up, and its MTU of 1000 is below the 1280 that IPv6 requires, so it
  // has an IPv4 configuration only.
  EXPECT_FALSE(down.enabled);
  EXPECT_TRUE(down.ipv4 && !down.ipv6);
  EXPECT_NE(string_view_t(down.name), string_view_t(link.name));

  const auto tracer = MakeObject<CollectingTracer>();
  Trace(tracer, kTraceInfo) << EnumerateAdapters().front();
  EXPECT_EQ(tracer->lines().at(0).text,
            "Enabled: 1, Name: {AD6C6F00-0000-0000-0000-000000000000}, Friendly Name: '', "
            "Description: 'lo', DNS Suffix: , Interface Type: SoftwareLoopback, Physical Address: "
            "{nullopt}, Physical Medium Type: {nullopt}, IPv4 Config: Networks: 127.0.0.1/8\n"
            "Default Gateways: , IPv6 Config: Networks: ::1%1/128\nDefault Gateways: , Index: 1");
}

TEST(NetworkInterfaceTest, TellsTheDomainOfEachAdapter) {
  const NetworkNamespace network;
  // Private mounts keep the resolv.conf that is mounted below from reaching the rest of the
  // system.
  if (!network.entered() || unshare(CLONE_NEWNS) != 0 ||
      mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) {
    GTEST_SKIP() << "No right to make namespaces";
  }
  const TemporaryFolder folder;
  std::ofstream(folder.path() / "resolv.conf") << "search corp.test lab.test\n";
  ASSERT_EQ(
      mount((folder.path() / "resolv.conf").c_str(), "/etc/resolv.conf", nullptr, MS_BIND, nullptr),
      0);
  network.AddLink("t0");
  // The default route gives t0 the first search domain of resolv.conf; its peer t0p has no such
  // route and gets no suffix.
  network.Ip("route add default dev t0");
  const auto suffix = [](string_view_t name) {
    return std::string(string_view_t(AdapterNamed(name).dnsSuffix));
  };
  EXPECT_EQ(suffix("t0"), "corp.test");
  EXPECT_EQ(suffix("t0p"), "");

  const MachineServices services;
  services.Do("suffix " + std::to_string(AdapterNamed("t0p").index) + " home.test");
  // Once the services run, their answer replaces the one from resolv.conf.
  EXPECT_EQ(suffix("t0"), "everywhere.test");

  // Also while signals interrupt whoever asks.
  const auto former = std::signal(SIGALRM, [](int) {});
  // Fires after 1000 microseconds and then every 1000 microseconds. The empty handler keeps the
  // process alive, while blocking calls can still be interrupted.
  const itimerval often{{0, 1000}, {0, 1000}}, never{};
  setitimer(ITIMER_REAL, &often, nullptr);
  for (int count = 0; count < 50; ++count) EXPECT_EQ(suffix("t0p"), "home.test");
  // The timer has to stop before the former handler returns, because the default action for
  // SIGALRM ends the process.
  setitimer(ITIMER_REAL, &never, nullptr);
  std::signal(SIGALRM, former);
  EXPECT_EQ(umount2("/etc/resolv.conf", MNT_DETACH), 0);
}

struct ConfigurationListener : Implements<INetworkConfigurationEvents> {
  result_t OnNetworkConfigurationChanged() override {
    // Logs how many IPv4 addresses lo has at the time of the call, so 1 is the loopback address
    // alone and 2 is after a test has added one.
    addresses.Add(AdapterNamed("lo").ipv4->networks.size());
    // The pointer is cleared before the release, so a later event cannot release the same
    // reference again.
    if (last) std::exchange(last, nullptr)->Release();
    return sOk;
  }

  EventLog<std::size_t> addresses;
  IObject* last = nullptr;
};

// With and without a pool.
class NetworkConfigurationEventsTest : public NetworkNamespace,
                                       public ThreadPoolTest,
                                       public testing::WithParamInterface<bool> {
 protected:
  void SetUp() override {
    if (!entered()) GTEST_SKIP() << "No right to make a network namespace";
    // The pool is offered only while the object is created and is withdrawn right after, so the
    // object must choose by then. The trace line checked below tells that it runs without one.
    if (GetParam()) services_.locator->Set<IThreadPoolFactory>(manager_);
    const auto object = ObjectPtr<IObject>::Adopt(
        CreateNetworkConfigurationChangedEvents({services_.locator.get()}));
    services_.locator->Set(IThreadPoolFactory::Id, 0, nullptr);
    events_ = QueryInterfaceOrThrow<INetworkConfigurationEventsSubscription>(object.get());
    ASSERT_EQ(services_.tracer->Contains("using xp impementation"), !GetParam());
  }

  // Calls the handler by hand through the object's other interface, as if a change had been
  // signalled.
  result_t Check() {
    return QueryInterfaceOrThrow<INetworkConfigurationEvents>(events_.get())
        ->OnNetworkConfigurationChanged();
  }

  const ObjectPtr<ConfigurationListener> listener_ = MakeObject<ConfigurationListener>();
  ObjectPtr<INetworkConfigurationEventsSubscription> events_;
};

TEST_P(NetworkConfigurationEventsTest, TellsOfRealChangesOnly) {
  ASSERT_EQ(events_->Subscribe(listener_.get()), sOk);
  EXPECT_EQ(Check(), sOk);
  EXPECT_EQ(listener_->addresses.Next(), 1u);

  services_.tracer->Clear();
  // Wakes the object, but routes of other tables are no part of the configuration. Waiting for the
  // trace line makes sure that the change was handled before the log is found empty.
  Ip("route add default dev lo table 7");
  WaitFor([&] { return services_.tracer->Contains("configuration was not changed"); });
  EXPECT_TRUE(listener_->addresses.empty());

  Ip("addr add 192.0.2.6/24 dev lo");
  EXPECT_EQ(listener_->addresses.Next(), 2u);
  EXPECT_TRUE(services_.tracer->Contains("New interface configuration #2: \n\tEnabled: 1"));

  EXPECT_EQ(events_->UnsubscribeAndWait(listener_.get()), sOk);
  Ip("addr del 192.0.2.6/24 dev lo");
  // This change is real, and the trace shows that it was handled, so the empty log means that the
  // listener was no longer told.
  WaitFor([&] { return services_.tracer->Contains("OnNetworkConfigurationChanged } #3"); });
  EXPECT_TRUE(listener_->addresses.empty());
}

TEST_P(NetworkConfigurationEventsTest, KeepsUpAfterMoreChangesThanTheKernelQueues) {
  // The events object exists since SetUp and is flooded with 1500 changes in one batch. Messages
  // may be lost, yet the later IPv4 address still has to be noticed.
  Ip("-batch - <<END\n$(seq -f 'addr add 2001:db8::%g/128 dev lo' 1500)\nEND");
  ASSERT_EQ(events_->Subscribe(listener_.get()), sOk);
  Ip("addr add 192.0.2.6/24 dev lo");
  while (listener_->addresses.Next() != 2) continue;
  // The 1500 added addresses and ::1.
  EXPECT_EQ(AdapterNamed("lo").ipv6->networks.size(), 1501u);
}

TEST_P(NetworkConfigurationEventsTest, MayBeReleasedByASubscriber) {
  // Gives up the reference without releasing it, so the release in the listener is the last one
  // and the object goes away during its own callback.
  INetworkConfigurationEventsSubscription* const events = events_.relinquish();
  listener_->last = events;
  ASSERT_EQ(events->Subscribe(listener_.get()), sOk);
  Ip("addr add 192.0.2.6/24 dev lo");
  WaitFor([&] { return services_.tracer->Contains("~NetworkConfigurationChangedEvents }"); });
}

INSTANTIATE_TEST_SUITE_P(Pool, NetworkConfigurationEventsTest, testing::Bool());

}  // namespace
}  // namespace network_services
