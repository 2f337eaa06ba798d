/*
 * Checks how WlanInfoProvider turns the answers of an IWlanApi into networks, adapters and access
 * points, and its notifications into events. FakeWlanApi supplies the answers, and tests change
 * its public fields to make calls fail, vanish or return other data. The fixture puts the fake and
 * a sink into the locator and builds the provider on first use, so a test can prepare the fake
 * beforehand. When the fixture ends, the provider must have closed its handles and withdrawn its
 * callback. Separate tests cover the cache, the channels and the proxy that reaches a provider
 * elsewhere.
 */
#include "network_services/wlan/wlan_info_provider.h"

#include <gmock/gmock.h>

#include "network_services/wlan/channels.h"
#include "network_services/wlan/wlan_info_provider_proxy.h"
#include "network_services/wlan/wlan_records.h"
#include "platform/network/network_capabilities.h"
#include "support/test_services.h"

namespace network_services {
namespace {

using namespace oxu;
using namespace wlan_api;
using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr guid_t kFirst{{1, 2, 3, 4, 5, 6, 7, 8, 9}};
constexpr guid_t kSecond{{2}};

// The defaults fit the checks below: 5'180'000 kHz is channel 36, and the rates 0x800C and 0x6C
// are 12 and 108 steps of 0.5 Mbit/s, so 6 and 54. The elements are an empty SSID and a closing
// element, just enough to be parsed.
BssEntry Beacon(const char* ssid, std::uint8_t bssid) {
  return {.ssid = ssid,
          .bssid = {bssid},
          .phy = kHt,
          .rssi = -50,
          .linkQuality = 80,
          .frequency = 5'180'000,
          .rates = {0x800C, 0x6C},
          .elements = {0, 0, 221, 1, 0}};
}

// Two adapters that both see "home"; the second is connected to it.
struct FakeWlanApi : Implements<IWlanApi> {
  std::uint32_t GetFunctions() override { return functions; }
  std::uint32_t WlanOpenHandle(std::uint32_t, std::uint32_t* negotiated, Handle* handle) override {
    // operator[] adds a 0 for a function without an entry, which means no error. A failed open
    // returns before the count goes up, so only handles that were given out have to be closed.
    if (errors[kOpenHandle]) return errors[kOpenHandle];
    ++handles;
    *negotiated = version;
    *handle = this;
    return 0;
  }
  std::uint32_t WlanCloseHandle(Handle) override { return --handles, 0; }
  std::uint32_t WlanRegisterNotification(Handle, std::uint32_t, NotificationCallback function,
                                         void* argument) override {
    // A failed registration leaves the old callback in place. A null function clears it, which the
    // fixture checks at the end.
    if (errors[kRegisterNotification]) return errors[kRegisterNotification];
    callback = function;
    context = argument;
    return 0;
  }
  std::uint32_t WlanEnumInterfaces(Handle, vector_t<InterfaceInfo>* out) override {
    *out = {{kFirst, u"Rädio", 4}, {kSecond, u"Stick", 8}};
    // The list is filled even when an error is returned, here and in other calls below, so a
    // provider that used the output of a failed call would be caught.
    return errors[kEnumInterfaces];
  }
  std::uint32_t WlanGetAvailableNetworkList(Handle, const guid_t& adapter,
                                            vector_t<AvailableNetwork>* out) override {
    // 1 marks the connected network, so only the second adapter reports "home" as connected.
    const std::uint32_t flags = adapter == kSecond;
    *out = {{.ssid = "home", .authentication = kRsnaPsk, .cipher = kCcmp, .flags = flags},
            {.ssid = "cafe", .signalQuality = 30, .authentication = Authentication{5}},
            {.ssid = "\xE9"}};
    return errors[kGetAvailableNetworkList];
  }
  std::uint32_t WlanQueryInterface(Handle, const guid_t& adapter, Connection* out) override {
    *out = {u"Home", "home", kInfrastructure, {1}, 90, 1000, 2000, kWpa3Sae, kCcmp};
    // Only the second adapter has a connection. Its BSSID starts with 1, like that of the "home"
    // beacon, and its protection differs from the one in the network list, so tests can tell which
    // source was used.
    return adapter == kSecond ? 0 : 5023;
  }
  std::uint32_t WlanGetNetworkBssList(Handle, const guid_t&, const string_t* ssid, BssType, bool,
                                      vector_t<BssEntry>* out) override {
    for (const BssEntry& entry : entries) {
      // Without an SSID every entry matches. Entries are appended to what the caller's list
      // already holds.
      if (!ssid || *ssid == entry.ssid) out->push_back(entry);
    }
    return errors[kGetNetworkBssList];
  }
  std::uint32_t WlanGetInterfaceCapability(Handle, const guid_t& adapter,
                                           vector_t<Phy>* out) override {
    *out = {kDmg, kVht, Phy{2}, kHt, kErp};
    return adapter == kFirst ? 0 : 50;
  }
  // Failed scans are counted as well.
  std::uint32_t WlanScan(Handle, const guid_t&) override { return ++scans, errors[kScan]; }

  std::uint32_t functions = kAllFunctions;
  std::uint32_t version = 2;
  // Maps a function to the error that it returns; no entry, or 0, means success.
  std::map<Function, std::uint32_t> errors;
  std::vector<BssEntry> entries = {Beacon("cafe", 2), Beacon("home", 1)};
  int handles = 0;
  int scans = 0;
  NotificationCallback callback = nullptr;
  void* context = nullptr;
};

struct Sink : Implements<IWlanEvents> {
  result_t OnWlanEvent(const WlanNetwork& network) override {
    events.push_back(network);
    return sOk;
  }
  vector_t<WlanNetwork> events;
};

// "home:2": the SSID and the status.
std::vector<std::string> Summary(const vector_t<WlanNetwork>& networks) {
  std::vector<std::string> texts;
  for (const WlanNetwork& network : networks) {
    texts.push_back(std::string(SsidOf(network)) + ":" + std::to_string(network.connectionStatus));
  }
  return texts;
}

class WlanInfoProviderTest : public testing::Test {
 protected:
  WlanInfoProviderTest() {
    services_.locator->Set<IWlanEvents>(sink_);
    services_.locator->Set<IWlanApi>(api_);
  }
  ~WlanInfoProviderTest() override {
    // The provider has to go first, since only its destruction closes the handle and clears the
    // callback that are checked next.
    provider_.reset();
    EXPECT_EQ(api_->handles, 0);
    EXPECT_EQ(api_->callback, nullptr);
  }

  WlanInfoProvider& provider() {
    // Built on first use, so that a test can set errors or the version before the provider opens
    // the API.
    if (!provider_) provider_ = Object<WlanInfoProvider>::New(services_.locator.get());
    return *provider_;
  }

  TestServices services_;
  const ObjectPtr<Sink> sink_ = MakeObject<Sink>();
  const ObjectPtr<FakeWlanApi> api_ = MakeObject<FakeWlanApi>();
  ObjectPtr<WlanInfoProvider> provider_;
  vector_t<WlanNetwork> networks_;
  vector_t<WlanAccessPoint> points_;
};

TEST_F(WlanInfoProviderTest, ListsEachSsidOnceInOrderAndPrefersTheConnected) {
  // 3 asks for both states, disconnected (1) and connected (2). Both adapters see "home", and the
  // row of the connected one wins.
  ASSERT_EQ(provider().GetAvailableNetworks(3, &networks_), sOk);
  ASSERT_THAT(Summary(networks_), ElementsAre("\xE9:1", "cafe:1", "home:2"));
  const WlanNetwork& cafe = networks_[1];
  // The id changes its byte order: the first four bytes and the next two pairs are each reversed,
  // so 1 2 3 4, 5 6, 7 8 become 4 3 2 1, 6 5, 8 7, and the 9 stays.
  EXPECT_EQ(cafe.adapterId, (guid_t{{4, 3, 2, 1, 6, 5, 8, 7, 9}}));
  EXPECT_EQ(cafe.authentication, WlanAuthentication::kOther);
  EXPECT_EQ(cafe.signalQuality, 30u);
  EXPECT_EQ(cafe.bssidLength, 0u);
  const WlanNetwork& home = networks_[2];
  // The protection comes from the connection, not from the network list, which says kRsnaPsk. Only
  // a connected network gets a BSSID, hence the length 0 for "cafe".
  EXPECT_EQ(home.authentication, WlanAuthentication::kWpa3Sae);
  EXPECT_EQ(home.cipher, WlanCipher::kCcmp);
  EXPECT_EQ(home.bssType, WlanBssType::kInfrastructure);
  EXPECT_EQ(home.profileName, u"Home");
  EXPECT_EQ(home.bssidLength, 6u);
  EXPECT_TRUE(services_.tracer->Contains("connectionStatus 1(Disconnected ) ssid '\\xe9'} "));

  // A filter of 0 adds nothing. The next call appends its one connected network without removing
  // the earlier rows, which makes four.
  EXPECT_EQ(provider().GetAvailableNetworks(0, &networks_), sOk);
  EXPECT_EQ(provider().GetAvailableNetworks(kWlanConnected, &networks_), sOk);
  EXPECT_THAT(Summary(networks_), ElementsAre("\xE9:1", "cafe:1", "home:2", "home:2"));
}

TEST_F(WlanInfoProviderTest, MergesAccessPointsIntoTheCallersList) {
  api_->entries.push_back(Beacon("home", 3));
  // The second round must find its own rows again and add nothing. Both adapters report the same
  // three beacons, and these don't add up to six either.
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(provider().GetAvailableAccessPoints(&networks_), sOk);
    EXPECT_THAT(Summary(networks_), ElementsAre("home:2", "home:2", "cafe:1"));
  }
  // The connection is to BSSID 1, yet the other access point of "home" has status 2 as well: the
  // status goes by the network, not by the access point.
  EXPECT_EQ(networks_[1].bssid[0], 3);
  EXPECT_EQ(networks_[1].signalQuality, 80u);
}

TEST_F(WlanInfoProviderTest, ListsAdaptersEvenWithoutTheirBands) {
  // Starts with five entries to show that the list is replaced, not extended.
  vector_t<WlanAdapter> adapters(5);
  ASSERT_EQ(provider().GetWlanAdapters(&adapters), sOk);
  ASSERT_EQ(adapters.size(), 2u);
  EXPECT_EQ(adapters[0].id, kFirst);
  EXPECT_EQ(adapters[0].description, "Rädio");
  EXPECT_EQ(adapters[0].state, WlanAdapterState::kDisconnected);
  EXPECT_EQ(adapters[0].bands, (vector_t{WlanBand::k2_4GHz, WlanBand::k5GHz, WlanBand::k60GHz}));
  // State 8 has no counterpart and becomes kUnknown. The query for this adapter's bands fails,
  // which leaves them empty but keeps the adapter in the list.
  EXPECT_EQ(adapters[1].state, WlanAdapterState::kUnknown);
  EXPECT_TRUE(adapters[1].bands.empty());
}

TEST_F(WlanInfoProviderTest, LeavesOutputsAloneUntilTheServiceOpens) {
  // While the handle can't be opened the call still answers sOk, so the untouched list of five is
  // the only sign that nothing was read.
  api_->errors[kOpenHandle] = 1062;
  vector_t<WlanAdapter> adapters(5);
  EXPECT_EQ(provider().GetWlanAdapters(&adapters), sOk);
  EXPECT_EQ(adapters.size(), 5u);

  // Without notifications the provider still lists adapters and just traces the error.
  api_->errors = {{kRegisterNotification, 5}};
  EXPECT_EQ(provider().GetWlanAdapters(&adapters), sOk);
  EXPECT_EQ(adapters.size(), 2u);
  EXPECT_TRUE(services_.tracer->Contains("0x5(Access denied); check wiFiControl device"));

  // The same provider tries to register again on a later call, so a failure at the start isn't
  // final.
  api_->errors.clear();
  EXPECT_EQ(provider().GetWlanAdapters(&adapters), sOk);
  EXPECT_NE(api_->callback, nullptr);
}

TEST_F(WlanInfoProviderTest, AnswersForEachFunctionThatFailsOrIsMissing) {
  // A missing function is mostly answered with sOk and no rows, a failing one with an error. A
  // failed scan spoils only the query for one adapter, and a failed list of adapters doesn't
  // affect that query, because the caller names the adapter.
  const struct {
    Function function;
    std::uint32_t error;  // 0: it is missing
    result_t networks_result;
    std::size_t networks;
    result_t points_result;
    std::size_t points;
  } cases[] = {{kEnumInterfaces, 5, sOk, 0, sOk, 2},
               {kEnumInterfaces, 0, sOk, 0, sOk, 2},
               {kGetAvailableNetworkList, 5, eProhibited, 0, sOk, 2},
               {kGetAvailableNetworkList, 1168, eNotFound, 0, sOk, 2},
               {kGetAvailableNetworkList, 0, sOk, 0, sOk, 2},
               {kGetNetworkBssList, 5, sOk, 0, eNotReady, 0},
               {kGetNetworkBssList, 0, sOk, 0, sOk, 0},
               {kScan, 170, sOk, 2, eNotReady, 0},
               {kScan, 0, sOk, 2, sOk, 0}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    api_->errors = {{test.function, test.error}};
    // The provider lives through all rows, so it has to ask for the functions anew on each call.
    api_->functions = test.error ? +kAllFunctions : kAllFunctions & ~test.function;
    // This list is merged into and must be emptied for each row. points_ isn't cleared: the rows
    // that expect 0 after a row with 2 show that the provider does it, even on failure.
    networks_.clear();
    EXPECT_EQ(provider().GetAvailableAccessPoints(&networks_), test.networks_result);
    EXPECT_EQ(networks_.size(), test.networks);
    EXPECT_EQ(provider().GetAccessPointsAvailableForAdapter(kFirst, &points_), test.points_result);
    EXPECT_EQ(points_.size(), test.points);
  }
}

TEST_F(WlanInfoProviderTest, PassesOnConnectionsThatBeginEndAndMove) {
  api_->version = 1;
  provider();
  // The fields are source, code, adapter, SSID and reason. "failed" is dropped for its reason 7,
  // and "gone" because the first adapter has no connection to query any more. "other" shows that
  // code 10 counts only with source 8 and that an unknown code is ignored.
  const Notification notifications[] = {
      {8, 10, kSecond, "a"}, {8, 10, kSecond, "failed", 7}, {8, 10, kFirst, "gone"},
      {16, 6, kSecond, "b"}, {16, 6, kSecond, "failed", 7}, {16, 10, kSecond, "other"},
      {8, 21, kFirst, "c"},  {8, 99, kSecond, "other"}};
  for (const Notification& notification : notifications)
    api_->callback(notification, api_->context);
  // 65538 is 65536 + 2: the event from source 16 keeps the connected status and adds a bit of its
  // own. "c" needs no connection to query, since it reports an end.
  ASSERT_THAT(Summary(sink_->events), ElementsAre("a:2", "b:65538", "c:1"));
  EXPECT_EQ(sink_->events[2].cipher, WlanCipher::kUnknown);
  EXPECT_TRUE(services_.tracer->Contains("Connected networks count 1"));
  EXPECT_TRUE(services_.tracer->Contains("code:21(wlan_notification_acm_disconnected)"));
}

TEST_F(WlanInfoProviderTest, DescribesAccessPointsAndHandsTheirElementsOutOncePerChange) {
  // This beacon hides its name. "home" is still expected below, taken from the connection, whose
  // BSSID is also 1.
  api_->entries[1].ssid = "";
  api_->entries.push_back(Beacon("unreadable", 9));
  // One byte is too short for an element, so this entry is left out and two of the three remain.
  api_->entries.back().elements = {0};
  vector_t<WlanAccessPointWithIes> found;
  ASSERT_EQ(provider().GetAccessPointsAvailableForAdapterWithIes(kSecond, &found), sOk);
  ASSERT_EQ(found.size(), 2u);
  const WlanAccessPoint& home = found[0].accessPoint;
  EXPECT_EQ(home.ssid, "home");
  // The rates are those of the connection.
  EXPECT_EQ(std::tie(home.connected, home.rxRate, home.txRate), std::tuple(1u, 1000u, 2000u));
  EXPECT_EQ(std::tie(home.linkMinSpeed, home.linkMaxSpeed), std::tuple(6.0, 54.0));
  // Here the network list decides, not the connection, which says kWpa3Sae.
  EXPECT_EQ(home.authentication, WlanAuthentication::kRsnaPsk);
  EXPECT_EQ(home.phyType, WlanPhyType::kN);
  EXPECT_EQ(home.currentChannel.value(), 36);
  EXPECT_EQ(found[0].ies, api_->entries[1].elements);
  // Both numbers are unsigned, so the sum is 0 only if each of them is.
  EXPECT_EQ(found[1].accessPoint.connected + found[1].accessPoint.rxRate, 0u);

  // A new signal strength counts as a change although the elements stay the same. The plain query
  // in between doesn't use that change up: "cafe" hands its elements out again, and the unchanged
  // "home" doesn't.
  api_->entries[0].rssi = -60;
  ASSERT_EQ(provider().GetAccessPointsAvailableForAdapter(kSecond, &points_), sOk);
  ASSERT_EQ(provider().GetAccessPointsAvailableForAdapterWithIes(kSecond, &found), sOk);
  EXPECT_TRUE(found[0].ies.empty());
  EXPECT_FALSE(found[1].ies.empty());
  EXPECT_EQ(api_->scans, 3);
}

TEST(AccessPointCacheTest, KeepsWhatWasSeenForTenSeconds) {
  AccessPointCache cache(nullptr);
  // Uses a new list each time, so the count is exactly what the cache returns for that moment.
  const auto count_at = [&](auto time) {
    vector_t<WlanAccessPoint> points;
    cache.List({}, AccessPointCache::Time(time), &points);
    return points.size();
  };
  cache.Add(Beacon("a", 1), {});
  cache.Add(Beacon("b", 2), {});
  // Seeing "b" again renews its time and adds no second entry. At 10 s both are still listed, as
  // the limit is inclusive; one nanosecond later "a" is gone, and at 16 s "b" is 11 s old.
  cache.Add(Beacon("b", 2), AccessPointCache::Time(5s));
  EXPECT_EQ(count_at(10s), 2u);
  EXPECT_EQ(count_at(10s + 1ns), 1u);
  EXPECT_EQ(count_at(16s), 0u);
}

TEST(ChannelsTest, FitsTheChannelToTheFrequency) {
  int known = 0;
  for (std::uint32_t megahertz = 2000; megahertz < 8000; ++megahertz)
    known += !!ChannelAt(megahertz);
  // Counts the whole megahertz values from 2000 to 7999 that have a channel, so a channel added or
  // lost in the table shows up here.
  EXPECT_EQ(known, 144);

  constexpr int kNone = -1;
  // Where the channel at the frequency equals the primary one, nothing is set: 5180 is channel 36.
  // With 40 as primary, 36 becomes the current one. A frequency between channels gives 0, but only
  // without a primary channel, and a frequency of 0 sets nothing.
  const struct {
    std::uint32_t megahertz;
    int primary, current;
  } cases[] = {{2484, kNone, 14}, {7115, kNone, 233}, {5181, kNone, 0}, {0, kNone, kNone},
               {5180, 36, kNone}, {5180, 40, 36},     {5181, 40, kNone}};
  for (const auto& test : cases) {
    WlanAccessPoint point;
    point.frequency = test.megahertz * 1000;
    if (test.primary != kNone) point.primaryChannel = test.primary;
    FitChannel(nullptr, point);
    EXPECT_EQ(point.currentChannel ? *point.currentChannel : kNone, test.current) << test.megahertz;
  }
}

// A provider in another process, which answers `result` and then is replaced by `next`.
class RemoteProvider : public WlanInfoProvider {
 public:
  RemoteProvider(host::ServiceLocator* locator, result_t result, ObjectPtr<RemoteProvider> next)
      : WlanInfoProvider(locator), locator_(locator), result_(result), next_(std::move(next)) {}

  result_t Reserved() override {
    // The replacement happens before the answer is returned, so a caller that looks the service up
    // again finds next_, or nothing if that is null.
    locator_->Set<IWlanInfoWorkService>(next_, CLSID_WlanInfoWorkService);
    return result_;
  }

 private:
  host::ServiceLocator* const locator_;
  const result_t result_;
  const ObjectPtr<RemoteProvider> next_;
};

TEST_F(WlanInfoProviderTest, TheProxyFindsALostWorkServiceAgain) {
  constexpr auto kLost = static_cast<result_t>(0x80020226);
  // The proxy looks again only if the service is remote, the error is kLost and the flag isn't
  // exactly "True"; "true" in lower case doesn't switch it off. If nothing has taken the old
  // service's place, the result is eNoInterface rather than the first error.
  const struct {
    bool remote;
    const char* flag;
    result_t first;
    bool replaced;
    result_t result;
  } cases[] = {{true, "", kLost, true, sOk},         {true, "true", kLost, true, sOk},
               {true, "True", kLost, true, kLost},   {false, "", kLost, true, kLost},
               {true, "", eTimeout, true, eTimeout}, {true, "", kLost, false, eNoInterface}};
  host::ServiceLocator* const locator = services_.locator.get();
  for (const auto& test : cases) {
    platform::network_capabilities.wlan_in_work_service = test.remote;
    services_.flags->Set("WlanInfo.IsAiVktHostLostFixDisabled", test.flag);
    const auto next = test.replaced ? MakeObject<RemoteProvider>(locator, sOk, nullptr) : nullptr;
    const clsid_t key = test.remote ? CLSID_WlanInfoWorkService : CLSID_WlanInfoProvider;
    locator->Set<IWlanInfoWorkService>(MakeObject<RemoteProvider>(locator, test.first, next), key);

    const auto proxy = ObjectPtr<IObject>::Adopt(CreateWlanInfoProviderProxy({locator}));
    EXPECT_EQ(QueryInterfaceOrThrow<IWlanInfoWorkService>(proxy.get())->Reserved(), test.result)
        << &test - cases;
    networks_.clear();
    // Listing networks has to work in every row, also after the work service was lost for good.
    // The filter 2 leaves only the connected "home".
    QueryInterfaceOrThrow<IWlanInfoProvider>(proxy.get())->GetAvailableNetworks(2, &networks_);
    EXPECT_THAT(Summary(networks_), ElementsAre("home:2"));
    // Both keys are cleared, because a row registers under one of them and Reserved() may have set
    // the other.
    locator->Set(IWlanInfoWorkService::Id, CLSID_WlanInfoProvider, nullptr);
    locator->Set(IWlanInfoWorkService::Id, CLSID_WlanInfoWorkService, nullptr);
  }
  // The capabilities are global and would otherwise carry over into later tests.
  platform::network_capabilities = {};
}

}  // namespace
}  // namespace network_services
