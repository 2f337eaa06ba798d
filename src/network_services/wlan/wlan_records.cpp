/*
 * Converts the wireless API's values and records into the provider's own, without keeping any
 * state. The MakeNetwork overloads build on each other: the plainest sets name, adapter and a
 * disconnected status, and the others overwrite or add what their source knows. Enumerations go
 * through tables, where a value without a row becomes kOther.
 */
#include "network_services/wlan/wlan_records.h"

namespace network_services {

using namespace oxu;

namespace {

// The room in the answer's fixed field, which bounds both forms of SsidOf.
constexpr std::size_t kLongestSsid = sizeof(WlanNetwork::ssid);

template <class From, class To, std::size_t kSize>
To Translate(From value, const std::pair<From, To> (&table)[kSize]) {
  // Compares the first member of each pair, in order. Whatever type is translated to needs a
  // kOther for values that aren't found.
  const auto found = std::ranges::find(table, value, &std::pair<From, To>::first);
  return found == std::end(table) ? To::kOther : found->second;
}

constexpr std::pair<wlan_api::Authentication, WlanAuthentication> kAuthentications[] = {
    {wlan_api::kOpen, WlanAuthentication::kOpen},
    {wlan_api::kSharedKey, WlanAuthentication::kSharedKey},
    {wlan_api::kWpa, WlanAuthentication::kWpa},
    {wlan_api::kWpaPsk, WlanAuthentication::kWpaPsk},
    {wlan_api::kRsna, WlanAuthentication::kRsna},
    {wlan_api::kRsnaPsk, WlanAuthentication::kRsnaPsk},
    {wlan_api::kWpa3, WlanAuthentication::kWpa3},
    {wlan_api::kWpa3Sae, WlanAuthentication::kWpa3Sae}};

constexpr std::pair<wlan_api::Cipher, WlanCipher> kCiphers[] = {
    {wlan_api::kNoCipher, WlanCipher::kNone}, {wlan_api::kWep40, WlanCipher::kWep40},
    {wlan_api::kTkip, WlanCipher::kTkip},     {wlan_api::kCcmp, WlanCipher::kCcmp},
    {wlan_api::kWep104, WlanCipher::kWep104}, {wlan_api::kWep, WlanCipher::kWep}};

constexpr std::pair<wlan_api::BssType, WlanBssType> kBssTypes[] = {
    {wlan_api::kInfrastructure, WlanBssType::kInfrastructure},
    {wlan_api::kIndependent, WlanBssType::kIndependent},
    {wlan_api::kAnyBss, WlanBssType::kAny}};

constexpr std::pair<wlan_api::Phy, WlanPhyType> kPhyTypes[] = {
    {wlan_api::kOfdm, WlanPhyType::kA}, {wlan_api::kHrDsss, WlanPhyType::kB},
    {wlan_api::kErp, WlanPhyType::kG},  {wlan_api::kHt, WlanPhyType::kN},
    {wlan_api::kVht, WlanPhyType::kAc}, {wlan_api::kDmg, WlanPhyType::kAd},
    {wlan_api::kHe, WlanPhyType::kAx},  {wlan_api::kEht, WlanPhyType::kBe}};

void SetBssid(const wlan_api::Bssid& bssid, WlanNetwork& network) {
  // The copy has no bound of its own, so the field must have room for a whole Bssid.
  network.bssidLength = bssid.size();
  std::ranges::copy(bssid, network.bssid);
}

// The top bit isn't part of the speed, and the rest counts half megabits: 0x8002 gives 2 * 0.5 =
// 1, and 108 gives 54.
double Megabits(std::uint16_t rate) { return (rate & 0x7FFF) * 0.5; }

}  // namespace

WlanAuthentication ToAuthentication(wlan_api::Authentication algorithm) {
  return Translate(algorithm, kAuthentications);
}

WlanAdapterState ToAdapterState(std::uint32_t state) {
  constexpr auto kLast = static_cast<std::uint32_t>(WlanAdapterState::kAuthenticating);
  // The provider's numbers lie one higher, so 0 becomes 1 and kLast - 1 becomes kAuthenticating.
  // Anything from kLast up is unknown, and comparing before adding keeps the largest value from
  // wrapping to 0.
  return state < kLast ? WlanAdapterState{state + 1} : WlanAdapterState::kUnknown;
}

std::span<const WlanBand> BandsOf(wlan_api::Phy phy) {
  // Each answer is a run of neighbours in this array, so its order matters. It is static because
  // the returned span points into it.
  static constexpr WlanBand kBands[] = {WlanBand::k2_4GHz, WlanBand::k5GHz, WlanBand::k6GHz,
                                        WlanBand::k60GHz};
  const std::span all = kBands;
  switch (phy) {
    case wlan_api::kHrDsss:
    case wlan_api::kErp:
      return all.first(1);
    case wlan_api::kHt:
      return all.first(2);
    case wlan_api::kHe:
    case wlan_api::kEht:
      return all.first(3);
    case wlan_api::kOfdm:
    case wlan_api::kVht:
      // Skips one and takes one: 5 GHz alone.
      return all.subspan(1, 1);
    case wlan_api::kDmg:
      return all.last(1);
    default:
      return {};
  }
}

string_view_t SsidOf(const string_t& ssid) {
  // A view into the argument, which must outlive it. Octets beyond the field's size are left out.
  return {ssid.data(), std::min<std::size_t>(ssid.size(), kLongestSsid)};
}

string_view_t SsidOf(const WlanNetwork& network) {
  // The stored length is limited too, so a record with too large a number isn't read past its
  // field.
  return {reinterpret_cast<const char*>(network.ssid),
          std::min<std::size_t>(network.ssidLength, kLongestSsid)};
}

WlanNetwork MakeNetwork(const guid_t& adapter, const string_t& ssid) {
  WlanNetwork network;
  network.connectionStatus = kWlanDisconnected;
  // The shortened view gives both the length and the octets, so the two agree and the copy fits.
  const string_view_t octets = SsidOf(ssid);
  network.ssidLength = octets.size();
  std::ranges::copy(octets, network.ssid);
  // The id is stored in the swapped layout, so compare it only with ids that went through
  // SwapIdLayout as well.
  network.adapterId = SwapIdLayout(adapter);
  return network;
}

WlanNetwork MakeNetwork(const guid_t& adapter, const wlan_api::AvailableNetwork& available) {
  WlanNetwork network = MakeNetwork(adapter, available.ssid);
  network.authentication = ToAuthentication(available.authentication);
  network.cipher = Translate(available.cipher, kCiphers);
  network.signalQuality = available.signalQuality;
  return network;
}

WlanNetwork MakeNetwork(const guid_t& adapter, const wlan_api::AvailableNetwork& available,
                        const wlan_api::BssEntry& entry) {
  WlanNetwork network = MakeNetwork(adapter, available);
  // The status comes from the network's flags, not from the entry. The signal quality and address
  // below are the access point's own, replacing the network's value.
  if (available.flags & available.kConnected) network.connectionStatus = kWlanConnected;
  network.signalQuality = entry.linkQuality;
  SetBssid(entry.bssid, network);
  return network;
}

WlanNetwork MakeNetwork(const guid_t& adapter, const string_t& ssid,
                        const wlan_api::Connection& connection) {
  // The name comes separately from the connection's data. Only this overload fills in bssType and
  // profileName.
  WlanNetwork network = MakeNetwork(adapter, ssid);
  network.connectionStatus = kWlanConnected;
  SetBssid(connection.bssid, network);
  network.authentication = ToAuthentication(connection.authentication);
  network.cipher = Translate(connection.cipher, kCiphers);
  network.signalQuality = connection.signalQuality;
  network.bssType = Translate(connection.bssType, kBssTypes);
  network.profileName = connection.profileName;
  return network;
}

WlanAccessPoint MakeAccessPoint(const wlan_api::BssEntry& entry) {
  WlanAccessPoint point;
  point.ssid = SsidOf(entry.ssid);
  std::ranges::copy(entry.bssid, point.bssid);
  point.phyType = Translate(entry.phy, kPhyTypes);
  point.frequency = entry.frequency;
  point.rssi = entry.rssi;
  point.linkQuality = entry.linkQuality;
  // The first and last rates are taken as slowest and fastest, which relies on an ascending list.
  // Without rates both speeds keep their initial values.
  if (!entry.rates.empty()) {
    point.linkMinSpeed = Megabits(entry.rates.front());
    point.linkMaxSpeed = Megabits(entry.rates.back());
  }
  return point;
}

}  // namespace network_services
