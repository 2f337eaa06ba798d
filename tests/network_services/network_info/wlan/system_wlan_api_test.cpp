/*
 * Runs SystemWlanApi against a simulated kernel and checks the result codes, lists and events that
 * come back. The fixture opens a handle before a test and closes it afterwards. A test that wants
 * events calls Listen() first, lets the kernel send, and then takes the events from events_ in
 * their order of arrival. The BssFactsTest case needs no kernel: it hands raw elements to
 * ProtectionOf(). The last test stacks WlanInfoProvider on the same API object, so a kernel event
 * passes through both before it reaches the IWlanEvents sink.
 */
#include "network_services/wlan/system_wlan_api.h"

#include <gmock/gmock.h>

#include "../event_log.h"
#include "network_services/wlan/bss_facts.h"
#include "network_services/wlan/wlan_info_provider.h"
#include "platform/network/adapters.h"
#include "recorded_kernel.h"
#include "support/test_services.h"

namespace network_services {
namespace {

using namespace oxu;
using namespace wlan_api;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;

class SystemWlanApiTest : public testing::Test {
 protected:
  SystemWlanApiTest() {
    std::uint32_t version = 0;
    EXPECT_EQ(api_->WlanOpenHandle(2, &version, &handle_), 0u);
    EXPECT_EQ(version, 2u);
  }
  // The body runs before the members are destroyed, so the handle is closed while events_, which
  // the callback writes to, still exists.
  ~SystemWlanApiTest() override { EXPECT_EQ(api_->WlanCloseHandle(handle_), 0u); }

  // For as long as the handle is open.
  void Listen() {
    // The lambda captures nothing, which lets it turn into a plain function pointer. The log
    // travels as the context argument instead, and the cast must name exactly the type that is
    // registered below.
    const auto add = [](const Notification& event, void* log) {
      static_cast<EventLog<Notification>*>(log)->Add(event);
    };
    ASSERT_EQ(api_->WlanRegisterNotification(handle_, Notification::kAllSources, add, &events_),
              0u);
  }

  // The order of declaration matters: api_ is built from kernel_.Devices(), so kernel_ must come
  // first, and it is then also destroyed after api_.
  RecordedKernel kernel_{WIRELESS_MESSAGES};
  const ObjectPtr<SystemWlanApi> api_ = Object<SystemWlanApi>::New(kernel_.Devices());
  const guid_t connected_ = platform::AdapterGuid("wlan1");
  const guid_t idle_ = platform::AdapterGuid("wlan2");
  Handle handle_ = nullptr;
  EventLog<Notification> events_;
};

TEST_F(SystemWlanApiTest, ListsTheAdaptersThatJoinNetworks) {
  vector_t<InterfaceInfo> adapters;
  ASSERT_EQ(api_->WlanEnumInterfaces(handle_, &adapters), 0u);
  // State 1 belongs to the adapter that has a connection and 4 to the one that has none.
  // ElementsAre fixes the order too, so the idle adapter has to come first.
  EXPECT_THAT(adapters,
              ElementsAre(FieldsAre(idle_, u"wlan2", 4u), FieldsAre(connected_, u"wlan1", 1u)));

  vector_t<Phy> types;
  ASSERT_EQ(api_->WlanGetInterfaceCapability(handle_, connected_, &types), 0u);
  EXPECT_THAT(types, ElementsAre(kHrDsss, kErp, kOfdm, kHt, kVht, kHe, kEht));
}

TEST_F(SystemWlanApiTest, ListsNetworksWithTheBestProtectionThatTheyOffer) {
  vector_t<AvailableNetwork> networks;
  ASSERT_EQ(api_->WlanGetAvailableNetworkList(handle_, connected_, &networks), 0u);
  // Fills in what the expected networks share, an empty profile name and a quality of 100, so that
  // the rows below show only what differs.
  const auto network = [](const char* ssid, std::uint32_t count, bool secure, Authentication how,
                          Cipher cipher, std::uint32_t flags) {
    return FieldsAre(u"", ssid, kInfrastructure, count, 100u, secure, how, cipher, flags);
  };
  // "Café" counts 2 because two access points carry that name, and flag 1 marks it as the
  // connected network. A network without a name is still listed.
  EXPECT_THAT(networks, ElementsAre(network("hotel", 1, false, kOpen, kNoCipher, 0),
                                    network("Café", 2, true, kWpa3Sae, kCcmp, 1),
                                    network("attic", 1, true, kWpaPsk, kTkip, 0),
                                    network("", 1, true, kRsnaPsk, kCcmp, 0)));

  networks.clear();
  // An adapter that sees nothing is a success with an empty list; an adapter that isn't wireless
  // is an error.
  EXPECT_EQ(api_->WlanGetAvailableNetworkList(handle_, idle_, &networks), 0u);
  EXPECT_THAT(networks, IsEmpty());
  EXPECT_NE(api_->WlanGetAvailableNetworkList(handle_, platform::AdapterGuid("eth0"), &networks),
            0u);
}

TEST_F(SystemWlanApiTest, TellsTheConnection) {
  Connection connection;
  ASSERT_EQ(api_->WlanQueryInterface(handle_, connected_, &connection), 0u);
  EXPECT_THAT(connection, FieldsAre(u"", "Café", kInfrastructure, Bssid{2, 0, 0, 0, 3, 1}, 100u,
                                    6'000u, 104'000u, kWpa3Sae, kCcmp));
  EXPECT_NE(api_->WlanQueryInterface(handle_, idle_, &connection), 0u);
  // 6 is the Windows code for an invalid handle. The handle is refused even though the adapter is
  // a valid one.
  EXPECT_EQ(api_->WlanQueryInterface(nullptr, connected_, &connection), 6u);
}

TEST_F(SystemWlanApiTest, FindsTheAccessPointsOfANetwork) {
  // The lambda returns a value, so it can only use EXPECT: ASSERT would need a plain return.
  const auto list = [&](const char* ssid, BssType type, bool secure) {
    const string_t name(ssid);
    vector_t<BssEntry> entries;
    EXPECT_EQ(api_->WlanGetNetworkBssList(handle_, connected_, &name, type, secure, &entries), 0u);
    return entries;
  };
  const vector_t<BssEntry> cafe = list("Café", kInfrastructure, true);
  ASSERT_EQ(cafe.size(), 2u);
  EXPECT_EQ(cafe[0].phy, kHt);
  EXPECT_EQ(cafe[0].rssi, -30);
  // Frequencies are in kHz, so this is 2437 MHz.
  EXPECT_EQ(cafe[0].frequency, 2'437'000u);
  // Rates count in steps of 0.5 Mbit/s, and the top bit marks a basic rate: 0x800B is 11 steps, or
  // 5.5 Mbit/s, and basic, while 108 is 54 Mbit/s and not basic.
  EXPECT_THAT(cafe[0].rates,
              ElementsAre(0x8002, 0x8004, 0x800B, 12, 18, 0x8016, 24, 36, 48, 72, 96, 108));
  EXPECT_EQ(cafe[1].phy, kVht);
  // Security and type both filter: the same name with either of them wrong gives success and an
  // empty list, while kAnyBss lets every type through.
  EXPECT_THAT(list("Café", kInfrastructure, false), IsEmpty());
  EXPECT_THAT(list("Café", kIndependent, true), IsEmpty());
  EXPECT_THAT(list("attic", kAnyBss, true), ElementsAre(testing::Field(&BssEntry::phy, kErp)));
}

TEST_F(SystemWlanApiTest, ScansUnlessTheUserLacksTheRight) {
  EXPECT_EQ(api_->WlanScan(handle_, connected_), 0u);
  // A busy device still counts as a success for the caller; only the missing right below becomes
  // an error, 5 for access denied.
  kernel_.AnswerScans(EBUSY);
  EXPECT_EQ(api_->WlanScan(handle_, connected_), 0u);
  kernel_.AnswerScans(EPERM);
  EXPECT_EQ(api_->WlanScan(handle_, connected_), 5u);
}

TEST_F(SystemWlanApiTest, TellsOfLinksAndScansUntilItIsToldToStop) {
  Listen();
  kernel_.SendEvents();
  // The order is part of the check, and even the scan and the disconnection must name the adapter
  // and the SSID.
  for (const std::uint32_t code : {Notification::kScanComplete, Notification::kConnectionComplete,
                                   Notification::kDisconnected}) {
    const Notification event = events_.Next();
    EXPECT_EQ(event.source, Notification::kAutoConfiguration);
    EXPECT_EQ(event.code, code);
    EXPECT_EQ(event.adapter, connected_);
    EXPECT_EQ(event.ssid, "Café");
    EXPECT_EQ(event.reason, 0u);
  }
  // Source 0 with a null callback ends the registration. The log must then be empty, so the three
  // events above were all that arrived.
  ASSERT_EQ(api_->WlanRegisterNotification(handle_, 0, nullptr, nullptr), 0u);
  EXPECT_TRUE(events_.empty());
}

TEST_F(SystemWlanApiTest, TellsOfAConnectionWhenTheKeyIsRight) {
  Listen();
  // Reduces an event to its code and whether it succeeded, since the exact reason for a failure
  // isn't fixed here.
  const auto next = [&] {
    const Notification event = events_.Next();
    return std::pair(event.code, event.reason == 0);
  };
  // With the key not accepted, the connection is reported as complete but with a reason other than
  // 0. No disconnection may follow it, or the next read would find that instead of the scan.
  kernel_.AcceptKey(false);
  kernel_.SendEvents();
  EXPECT_EQ(next(), std::pair(Notification::kScanComplete, true));
  EXPECT_EQ(next(), std::pair(Notification::kConnectionComplete, false));

  // The connection is now held back: only the scan arrives, and the log stays empty until the key
  // is accepted.
  kernel_.SendEvents(2);
  EXPECT_EQ(next(), std::pair(Notification::kScanComplete, true));
  EXPECT_TRUE(events_.empty());
  kernel_.AcceptKey(true);
  EXPECT_EQ(next(), std::pair(Notification::kConnectionComplete, true));

  // Where that can't be found out, it isn't waited for.
  kernel_.AcceptKey(false);
  // With ENOENT as the answer the key's state stays unknown, so the connection is reported as a
  // success at once, although the key isn't accepted.
  kernel_.AnswerAboutPeers(ENOENT);
  kernel_.SendEvents(2);
  EXPECT_EQ(next(), std::pair(Notification::kScanComplete, true));
  EXPECT_EQ(next(), std::pair(Notification::kConnectionComplete, true));
}

TEST_F(SystemWlanApiTest, HearsOfDevicesAfterTheirCodeWasLoadedAnew) {
  Listen();
  // The registration was made before the reload, so it has to survive it without a second call to
  // Listen().
  kernel_.Reload();
  kernel_.SendEvents();
  EXPECT_EQ(events_.Next().code, Notification::kScanComplete);
}

TEST(BssFactsTest, TellsTheBestProtectionThatIsOffered) {
  // Each element starts with its id and the length of its body. In the first row with two ciphers
  // the length is 24, which cuts the second key suite off after two bytes, so only the password
  // suite counts and kRsnaPsk results. In the next row the length is 26, the suite is whole, and
  // the result is kRsna.
  const struct {
    bool needs_key;
    std::vector<std::uint8_t> elements;
    Authentication authentication;
    Cipher cipher;
  } cases[] = {
      {false, {}, kOpen, kNoCipher},
      {true, {}, kOpen, kWep},
      // Its lists may be missing, cut off or longer than the element.
      {true, {48, 2, 1, 0}, kRsna, kCcmp},
      {true, {48, 12, 1, 0, 0, 15, 172, 2, 1, 0, 0, 15, 172, 0}, kRsna, kTkip},
      {true, {48, 9, 1, 0, 0, 15, 172, 4, 255, 255, 0}, kRsna, kCcmp},
      // Two ciphers, and a password or a server.
      {true,
       {48, 24, 1,  0,   0, 15, 172, 2, 2,  0,   0, 15, 172,
        2,  0,  15, 172, 8, 2,  0,   0, 15, 172, 2, 0,  15},
       kRsnaPsk,
       Cipher{8}},
      {true,
       {48, 26, 1,   0, 0, 15, 172, 2,  2,   0, 0, 15, 172, 2,
        0,  15, 172, 4, 2, 0,  0,   15, 172, 2, 0, 15, 172, 5},
       kRsna,
       kCcmp},
      {true, {48, 18, 1, 0, 0, 15, 172, 4, 1, 0, 0, 15, 172, 4, 1, 0, 0, 15, 172, 18}, kOwe, kCcmp},
      // A password, and another vendor's suite that has the number of a better one.
      {true,
       {48, 22, 1, 0, 0, 15, 172, 4, 1, 0, 0, 15, 172, 4, 2, 0, 0, 15, 172, 2, 80, 111, 154, 8},
       kRsnaPsk,
       kCcmp},
      // Another vendor's element first.
      {true,
       {221, 4,   0, 80, 242, 2, 221, 22,  0, 80, 242, 1, 1,  0,   0,
        80,  242, 2, 1,  0,   0, 80,  242, 2, 1,  0,   0, 80, 242, 1},
       kWpa,
       kTkip}};
  for (const auto& bss : cases) {
    SCOPED_TRACE(testing::PrintToString(bss.elements));
    const BssProtection protection =
        ProtectionOf({.needs_key = bss.needs_key, .elements = bss.elements});
    // Whether protection is on follows needs_key alone; the elements only decide which kind it is.
    EXPECT_EQ(protection.enabled, bss.needs_key);
    EXPECT_EQ(protection.authentication, bss.authentication);
    EXPECT_EQ(protection.cipher, bss.cipher);
  }
}

struct WlanEventLog : Implements<IWlanEvents> {
  result_t OnWlanEvent(const WlanNetwork& network) override { return events.Add(network), sOk; }
  EventLog<WlanNetwork> events;
};

TEST_F(SystemWlanApiTest, TheProviderStandsOnIt) {
  const TestServices services;
  const auto sink = MakeObject<WlanEventLog>();
  // The sink and the API have to be in the locator before the provider is built from it.
  services.locator->Set<IWlanEvents>(sink);
  services.locator->Set<IWlanApi>(api_);
  const auto provider = Object<WlanInfoProvider>::New(services.locator.get());

  vector_t<WlanAccessPoint> points;
  ASSERT_EQ(provider->GetAccessPointsAvailableForAdapter(connected_, &points), sOk);
  ASSERT_EQ(points.size(), 5u);
  EXPECT_EQ(points[4].ssid, "Café");
  EXPECT_EQ(points[4].connected, 1u);
  EXPECT_EQ(points[4].currentChannel, 36);

  kernel_.SendEvents();
  // The kernel also reports a finished scan first, as the tests above show, but the provider
  // passes only the connection and its end on to the sink.
  EXPECT_EQ(sink->events.Next().connectionStatus, kWlanConnected);
  EXPECT_EQ(sink->events.Next().connectionStatus, kWlanDisconnected);
}

}  // namespace
}  // namespace network_services
