/*
 * Checks the status and the category that the provider derives from a list of networks. Some tests
 * script that list, while others use the system's list in a network namespace, with or without
 * scripted machine services. The provider reads the list, tells its listener of changes and waits
 * for the next one on a thread of its own, so tests wait on the listener's logs or on the list's
 * count of waits. The fixture checks after each test that no counted object is left.
 */
#include "network_services/network_info/network_info_provider.h"

#include <sys/un.h>

#include <chrono>

#include <gtest/gtest.h>

#include "../event_log.h"
#include "machine_services.h"
#include "network_services/network_info/category_rule.h"
#include "platform/key_tree/key_tree.h"
#include "platform/network/adapters.h"
#include "platform/network/network_capabilities.h"
#include "support/network_namespace.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace network_services {
namespace {

using namespace oxu;
using enum NetworkCategory;

struct StatusListener : Implements<INetworkStatusEvents, INetworkCategoryEvents> {
  result_t OnNetworkStatusChanged(const NetworkStatus& status) override {
    statuses.Add(status.status);
    // Runs on the thread that delivers the status, after the value has been logged.
    if (action) action();
    return sOk;
  }
  result_t OnNetworkCategoryChanged(const NetworkCategoryChange& change) override {
    categories.Add(change);
    return sOk;
  }

  EventLog<std::uint32_t> statuses;
  EventLog<NetworkCategoryChange> categories;
  std::function<void()> action;
};

// One network, whose reach the test sets.
struct ScriptedList : platform::NetworkList {
  // Fills in the network even when it returns an error, so a caller that ignored the error would
  // see the new reach.
  platform::Error GetNetworks(std::vector<platform::Network>* networks) override {
    *networks = {{{}, u"lan", platform::NetworkTrust::kPublic, connectivity, {guid_t()}}};
    return read_error;
  }
  void SetCategory(std::u16string_view, platform::NetworkTrust) override {}
  // A test can hold the provider in its start here until it sets the gate.
  platform::Error Advise() override {
    if (gate) gate->Wait();
    return advise_error;
  }
  platform::Error WaitForChange(platform::Waitable& stop, std::uint32_t milliseconds) override {
    // Counted on entry, so a higher count means that the provider has finished its last round and
    // waits again.
    ++waits;
    platform::Waitable* const things[] = {&stop, &changed};
    std::size_t which = 0;
    const platform::Error error = WaitForAny(things, &which, milliseconds);
    // The stop event is first in the array, so index 0 means an end and not a change. A timeout or
    // another error is passed on as it is.
    return !error && which == 0 ? platform::kOperationAborted : error;
  }

  // Returns when the provider has dealt with it.
  void Change(std::uint32_t reach) {
    // Before the first wait the provider is still starting, and the count could rise without this
    // change having been read.
    WaitFor([&] { return waits != 0; });
    const int before = waits;
    // The reach is stored before the signal, so the read that the signal causes finds the new
    // value. If the count was 1, it becomes 2 when the provider waits again.
    connectivity = reach;
    changed.Set();
    WaitFor([&] { return waits > before; });
  }

  std::atomic<std::uint32_t> connectivity = 0;
  std::atomic<platform::Error> read_error = platform::kNoError;
  // This and the gate are plain members, so a test sets them before Start; the atomic ones may
  // change while the provider runs.
  platform::Error advise_error = platform::kNoError;
  platform::Event* gate = nullptr;
  platform::Event changed{platform::Event::kAutoReset};
  std::atomic<int> waits = 0;
};

class NetworkInfoProviderTest : public testing::Test {
 protected:
  // The listener gets categories as the sink in the locator, and statuses through the subscription
  // made in Start.
  NetworkInfoProviderTest() { services_.locator->Set<INetworkCategoryEvents>(listener_); }
  ~NetworkInfoProviderTest() override {
    // The provider may still be finishing on another thread after the last reference is gone, so
    // the count is read only after the teardowns. The capabilities are global and are put back for
    // the next test.
    provider_.reset();
    WaitForTeardowns();
    EXPECT_EQ(ModuleObjectCounter, 0);
    platform::network_capabilities = {};
  }

  void Start(std::unique_ptr<platform::NetworkList> list) {
    provider_ = Object<NetworkInfoProvider>::New(services_.locator.get(), std::move(list));
    ASSERT_EQ(provider_->Subscribe(listener_.get()), sOk);
  }
  void Start() { Start(std::move(unused_list_)); }

  std::uint32_t Status() {
    // Starts from a value that no test expects, so a call that succeeds without writing is
    // noticed.
    NetworkStatus status{99};
    EXPECT_EQ(provider_->GetNetworkStatus(&status), sOk);
    return status.status;
  }

  TestServices services_;
  const ObjectPtr<StatusListener> listener_ = MakeObject<StatusListener>();
  std::unique_ptr<ScriptedList> unused_list_ = std::make_unique<ScriptedList>();
  // Refers to the list itself and not to the pointer, so it stays usable after Start has moved the
  // list into the provider. It is valid only as long as the provider keeps the list.
  ScriptedList& list_ = *unused_list_;
  ObjectPtr<NetworkInfoProvider> provider_;
};

TEST_F(NetworkInfoProviderTest, FollowsTheSystemsAddressesAndRoutes) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  network.AddLink("t0");
  Start(platform::MakeSystemNetworkList());
  EXPECT_EQ(Status(), 0u);

  // An address alone gives 1, a default route raises it to 3, and neither gives 0. Taking the peer
  // t0p down takes the carrier from t0, so the status falls to 0 although the address was not
  // removed. Each step changes the status, so each one brings an event.
  const std::pair<const char*, std::uint32_t> steps[] = {
      {"addr add 192.0.2.5/24 dev t0", 1},
      {"route add default via 192.0.2.1", 3},
      {"route del default", 1},
      {"link set t0p down", 0},
      {"link set t0p up", 1},
      {"addr flush dev t0", 0},
      {"addr add 2001:db8::5/64 dev t0 nodad", 1},
      {"-6 route add default dev t0", 3},
      {"link del t0", 0}};
  for (const auto& [command, status] : steps) {
    network.Ip(command);
    EXPECT_EQ(listener_->statuses.Next(), status) << command;
    EXPECT_EQ(Status(), status) << command;
  }
  EXPECT_TRUE(listener_->statuses.empty());
}

TEST_F(NetworkInfoProviderTest, NetworksArePublicUntilTheHostSaysOtherwise) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  network.AddLink("t0");
  Start(platform::MakeSystemNetworkList());
  // The provider hands out GUIDs in another layout than the platform functions, so the expected
  // values are converted first.
  const guid_t adapter = SwapIdLayout(platform::AdapterGuid("t0"));

  // Begins with another value to show that a failed lookup writes kUnknown. The link exists, but
  // without an address it is not yet a network.
  NetworkCategory category = kWork;
  EXPECT_EQ(provider_->GetNetworkCategory(u"t0", &category), eNotFound);
  EXPECT_EQ(category, kUnknown);
  EXPECT_EQ(provider_->GetNetworkCategoryByAdapterId(adapter, &category), eNotFound);

  network.Ip("addr add 192.0.2.5/24 dev t0");
  const NetworkCategoryChange connected = listener_->categories.Next();
  EXPECT_EQ(connected.adapterId, adapter);
  EXPECT_EQ(connected.networkId, SwapIdLayout(platform::NetworkGuid("t0")));
  EXPECT_EQ(connected.category, kPublic);

  // Each value differs from the one before, starting from the kPublic of the new network, so each
  // call causes an event.
  for (const NetworkCategory told : {kPrivate, kWork, kUnknown, kPublic}) {
    ASSERT_EQ(provider_->SetNetworkCategory(u"t0", told), sOk);
    EXPECT_EQ(listener_->categories.Next().category, told);
    EXPECT_EQ(provider_->GetNetworkCategory(u"t0", &category), sOk);
    EXPECT_EQ(category, told);
    // Replaced by a value that is never set above, so the lookup by adapter has to write its own
    // answer.
    category = NetworkCategory{9};
    EXPECT_EQ(provider_->GetNetworkCategoryByAdapterId(adapter, &category), sOk);
    EXPECT_EQ(category, told);
  }
  // Names are compared with regard to case.
  EXPECT_EQ(provider_->GetNetworkCategory(u"T0", &category), eNotFound);
}

TEST_F(NetworkInfoProviderTest, BelievesTheMachinesServices) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  const MachineServices services;
  network.AddLink("t0");
  network.Ip("addr add 192.0.2.5/24 dev t0");
  network.Ip("route add default via 192.0.2.1");
  // Done before the provider starts, so its first reading already finds the connection and its
  // zone.
  services.Do("connect t0 home");
  Start(platform::MakeSystemNetworkList());
  EXPECT_EQ(Status(), 3u);
  const auto category = [&] {
    NetworkCategory found = kUnknown;
    EXPECT_EQ(provider_->GetNetworkCategory(u"t0", &found), sOk);
    return found;
  };
  EXPECT_EQ(category(), kPrivate);

  // A log-in page, nothing at all, the Internet, and nothing known.
  for (const auto& [check, status] : {std::pair("2", 1u), {"4", 3u}, {"1", 1u}, {"0", 3u}}) {
    // The status starts at 3 and goes to 1, 3, 1 and 3, so each check changes it and brings one
    // status event. The last check says nothing is known, and then the default route is enough for
    // 3.
    services.Do("check t0 " + std::string(check));
    EXPECT_EQ(listener_->statuses.Next(), status) << check;
    EXPECT_EQ(listener_->categories.Next().category, kPrivate);
  }

  for (const auto& [zone, trust] : {std::pair("work", kWork),
                                    {"Internal", kPrivate},
                                    {"dmz", kPublic},
                                    {"trusted", kPrivate},
                                    {"''", kPublic}}) {
    // The name of a zone is matched whatever its case, as Internal shows, and dmz counts as public
    // although the network is connected.
    services.Do("zone t0 " + std::string(zone));
    EXPECT_EQ(listener_->categories.Next().category, trust) << zone;
  }
  services.Do("firewall t0 work");
  // Whoever asks while firewalld is starting finds a part of its zones.
  while (listener_->categories.Next().category != kWork) continue;
  services.Do("firewall t1 trusted");
  EXPECT_EQ(listener_->categories.Next().category, kPrivate);
  EXPECT_EQ(provider_->SetNetworkCategory(u"t0", kPrivate), sOk);
  EXPECT_EQ(category(), kPrivate);
}

TEST_F(NetworkInfoProviderTest, AsksAServiceAgainThatWasBusy) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  const MachineServices services;
  network.AddLink("t0");
  network.Ip("addr add 192.0.2.5/24 dev t0");
  services.Do("firewall t0 work 3");
  Start(platform::MakeSystemNetworkList());
  // Nothing changes after the start, so the provider has to ask again by itself. The first
  // category told must already be the right one; a passing kPublic would fail here.
  EXPECT_EQ(listener_->categories.Next().category, kWork);
}

// "home" while it leads to the Internet, "home only" behind a log-in page.
std::string Describe(platform::NetworkList& list) {
  std::vector<platform::Network> networks;
  // A failed reading and any number of networks other than one give the same mark, which matches
  // no expected text.
  if (list.GetNetworks(&networks) || networks.size() != 1) return "?";
  const bool home = networks[0].category == platform::NetworkTrust::kPrivate;
  return std::string(home ? "home" : "public") +
         (networks[0].connectivity & platform::kIpv4Internet ? "" : " only");
}

TEST_F(NetworkInfoProviderTest, TheLastWordOnANetworkStandsWhileServicesAreBusy) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  const MachineServices services;
  network.AddLink("t0");
  network.Ip("addr add 192.0.2.5/24 dev t0");
  network.Ip("route add default via 192.0.2.1");
  services.Do("connect t0 home");
  // The log-in page makes the remembered answer differ from a fresh guess: the default route alone
  // would be described without "only".
  services.Do("check t0 2");
  const auto list = platform::MakeSystemNetworkList();
  EXPECT_EQ(Describe(*list), "home only");
  const auto while_busy_after = [&](std::initializer_list<const char*> changes) {
    // Pausing comes before the changes, so the services cannot answer for the new state and the
    // list must decide between its memory and a guess.
    services.Do("pause");
    for (const char* change : changes) network.Ip(change);
    WaitFor([] {  // the system tells a moment later that the link is up
      std::vector<platform::Adapter> adapters;
      const auto is_up = [](const platform::Adapter& each) { return each.name == "t0" && each.up; };
      return !platform::ReadAdapters(&adapters) && std::ranges::any_of(adapters, is_up);
    });
    const std::string seen = Describe(*list);
    services.Do("resume");
    // Once the services answer again, their word counts whatever was guessed in between.
    EXPECT_EQ(Describe(*list), "home only");
    return seen;
  };
  // A second address leaves the link and its first address as they were, so the remembered answer
  // still holds.
  EXPECT_EQ(while_busy_after({"addr add 192.0.2.6/24 dev t0"}), "home only");

  // The same address in another network.
  EXPECT_EQ(while_busy_after({"link set t0p down", "link set t0p up"}), "public");

  // The same on another link of that name, as tunnels are made anew.
  network.Ip("link del t0");
  network.AddLink("t0");
  // The address and the route went away with the old link and have to be added again. Name and
  // address are then as before, yet the remembered answer must not be used.
  EXPECT_EQ(while_busy_after({"link set t0p down", "link set t0p up",
                              "addr add 192.0.2.5/24 dev t0", "route add default via 192.0.2.1"}),
            "public");

  // Another one without a break of the link.
  EXPECT_EQ(while_busy_after({"addr flush dev t0", "addr add 198.51.100.5/24 dev t0",
                              "route add default via 198.51.100.1"}),
            "public");
}

TEST_F(NetworkInfoProviderTest, TakesAMissingBusForAChangeWhenItHasCome) {
  const MachineServices services;
  const TemporaryFolder folder;
  const std::string address = getenv("DBUS_SYSTEM_BUS_ADDRESS");
  // Takes the path out of an address such as unix:path=/tmp/bus,guid=12: the text starts 5
  // characters after the start of "path=" and ends at the comma. Without a comma the count is too
  // large, and substr stops at the end of the text.
  const std::size_t path = address.find("path=") + 5;
  const std::filesystem::path bus = address.substr(path, address.find(',') - path);
  // Nothing exists at this path yet, and Advise must succeed all the same.
  setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + (folder.path() / "bus").string()).c_str(), 1);
  const auto list = platform::MakeSystemNetworkList();
  ASSERT_EQ(list->Advise(), platform::kNoError);
  platform::Event never(platform::Event::kManualReset);
  // Shows that no change is pending, so the one after the link is made comes from the bus.
  EXPECT_EQ(list->WaitForChange(never, 10), platform::kTimeout);
  // The running bus now appears under the awaited name. This counts as one change, and the wait
  // after it times out again.
  std::filesystem::create_symlink(bus, folder.path() / "bus");
  EXPECT_EQ(list->WaitForChange(never, 10), platform::kNoError);
  EXPECT_EQ(list->WaitForChange(never, 10), platform::kTimeout);
}

TEST_F(NetworkInfoProviderTest, AnswersThoughTheSystemBusIsSilent) {
  const TemporaryFolder folder;
  sockaddr_un address{AF_UNIX, {}};
  const std::string path = folder.path() / "bus";
  // Leaves the last byte alone; it is zero from the initialization and ends the path, since copy
  // writes no terminator.
  path.copy(address.sun_path, sizeof address.sun_path - 1);
  const int silent = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  ASSERT_EQ(bind(silent, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  // Connections are completed by the kernel and queue up here, but none is accepted, so a client
  // connects and then waits for a reply that never comes.
  ASSERT_EQ(listen(silent, 10), 0);
  setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + path).c_str(), 1);

  const auto begin = std::chrono::steady_clock::now();
  std::vector<platform::Network> networks;
  EXPECT_EQ(platform::MakeSystemNetworkList()->GetNetworks(&networks), platform::kNoError);
  // A generous limit: it only has to show that the waiting for the bus ends.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(30));
  unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
  close(silent);
}

TEST_F(NetworkInfoProviderTest, TellsOnlyOfAnotherStatusAndOfCategoriesBeyondTheSubnet) {
  Start();
  // The rows build on each other. From 0x1 to 0x110 the status stays 1 and nothing is told; 0x20
  // keeps the 1 but tells the category. With 0x401 the status rises to 3 and both are told, 0x40
  // tells the category only, and the same value again tells nothing. At 0 only the status is told.
  const struct {
    std::uint32_t reach, status;
    bool tells_status, tells_category;
  } steps[] = {{0x1, 1, true, false},  {0x110, 1, false, false}, {0x20, 1, false, true},
               {0x401, 3, true, true}, {0x40, 3, false, true},   {0x40, 3, false, false},
               {0, 0, true, false}};
  for (const auto& step : steps) {
    SCOPED_TRACE(step.reach);
    list_.Change(step.reach);
    EXPECT_EQ(Status(), step.status);
    // Can be checked at once, because Change returns only after the provider has dealt with the
    // step.
    ASSERT_EQ(!listener_->statuses.empty(), step.tells_status);
    ASSERT_EQ(!listener_->categories.empty(), step.tells_category);
    // Takes the event out, so the next row starts with empty logs.
    if (step.tells_status) listener_->statuses.Next();
    if (step.tells_category) listener_->categories.Next();
  }
  EXPECT_EQ(provider_->Unsubscribe(listener_.get()), sOk);
  EXPECT_EQ(provider_->Unsubscribe(listener_.get()), eNotFound);
  // The status goes from 0 to 3, so a listener that was still subscribed would be told.
  list_.Change(0x40);
  EXPECT_TRUE(listener_->statuses.empty());
}

TEST_F(NetworkInfoProviderTest, ReadsAgainAfterAFailure) {
  Start();
  list_.read_error.store(platform::kBusy);
  // The provider is woken but cannot read, so the new reach stays unknown and a question for the
  // category fails.
  list_.Change(0x40);
  NetworkCategory category;
  EXPECT_EQ(provider_->GetNetworkCategory(u"lan", &category), eUnspecified);
  // Only the error goes away and no change is signalled, so the status below shows that the
  // provider tries again by itself.
  list_.read_error.store(platform::kNoError);
  EXPECT_EQ(listener_->statuses.Next(), 3u);
}

TEST_F(NetworkInfoProviderTest, IsNotReadyWhileItStartsNorAfterThatHasFailed) {
  platform::Event gate(platform::Event::kManualReset);
  list_.gate = &gate;
  list_.advise_error = platform::kAccessDenied;
  Start();
  NetworkStatus status;
  // The start is held at the gate, and a wait of 0 returns at once.
  EXPECT_EQ(provider_->GetNetworkStatus(&status, 0), eNotReady);
  gate.Set();
  // With the gate open the start ends in the error of Advise, and that leaves the provider not
  // ready.
  EXPECT_EQ(provider_->GetNetworkStatus(&status), eNotReady);
  EXPECT_TRUE(services_.tracer->Contains("NetworkInfoProvider: CheckState: NotReady"));
}

TEST_F(NetworkInfoProviderTest, NeedsItsSinkAndASystemWithAList) {
  const auto create = [&] {
    return Guarded([&] { CreateNetworkInfoProvider({services_.locator.get()})->Release(); });
  };
  platform::network_capabilities.network_list = false;
  EXPECT_EQ(create(), eNotSupported);
  // The list is still switched off, yet the missing sink decides the result, so the sink is looked
  // for first.
  services_.locator->Set(INetworkCategoryEvents::Id, 0, nullptr);
  EXPECT_EQ(create(), eNoInterface);
}

TEST_F(NetworkInfoProviderTest, MayBeReleasedByASubscriber) {
  Start();
  platform::Event set(platform::Event::kManualReset);
  // The action now owns the last reference, and releasing it destroys the provider during its own
  // callback.
  listener_->action = [&, last = provider_.relinquish()] {
    // The provider owns the list, so it may go only when the test has finished with list_. The
    // event is therefore set after the last use of the list.
    set.Wait();
    last->Release();
  };
  list_.connectivity = 0x40;
  list_.changed.Set();
  set.Set();
  // The object ends on another thread, so the test waits for the count instead of reading it once.
  WaitFor([] { return ModuleObjectCounter == 0; });
}

TEST_F(NetworkInfoProviderTest, WithHomeGroupsOnlyAListedNetworkIsPrivate) {
  using namespace platform;
  network_capabilities.home_groups = true;
  const Network network{{{0xAB}}, u"lan", NetworkTrust::kPrivate, 0, {}};
  const auto category = [&] {
    NetworkCategory found = kUnknown;
    // Turns a failure into kUnknown, so the checks below do not tell a failure from an unknown
    // category.
    return Failed(GetCategory(nullptr, network, &found)) ? kUnknown : found;
  };
  // Without the HomeGroup key the network's own trust stands.
  EXPECT_EQ(category(), kPrivate);

  const std::u16string path =
      u"SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\HomeGroup\\NetworkLocations";
  const Key machine(KeyRoot::kLocalMachine);
  Key key;
  ASSERT_EQ(machine.Create(path, kKeyReadWrite, &key), kNoError);
  // The key exists now, but it has no Home below it, so nothing can be said of the network.
  EXPECT_EQ(category(), kUnknown);
  // The same variable is the parent and the result, so from here on it refers to Home.
  ASSERT_EQ(key.Create(u"Home", kKeyReadWrite, &key), kNoError);
  // Home exists but does not list the network, so its private trust is lowered to kWork.
  EXPECT_EQ(category(), kWork);
  // The name of the value is the network's ID in braces, with 0xAB as its first byte; the value
  // itself may be empty.
  ASSERT_EQ(key.SetValue(u"{AB000000-0000-0000-0000-000000000000}", {}), kNoError);
  EXPECT_EQ(category(), kPrivate);

  // The inner key goes first, then its parent, so that later tests find the machine without home
  // groups.
  EXPECT_EQ(machine.Delete(path + u"\\Home"), kNoError);
  EXPECT_EQ(machine.Delete(path), kNoError);
}

}  // namespace
}  // namespace network_services
