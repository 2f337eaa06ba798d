#include "network_services/wlan/bss_facts.h"

#include <algorithm>
#include <array>

#include "network_services/wlan/information_elements.h"

namespace network_services {

using namespace oxu;
using namespace wlan_api;
using platform::WirelessBss;

namespace {

// Numbers of the suites of IEEE 802.11, and of those that WPA had before it: the best first.
struct KeyManagement {
  std::uint8_t suite;
  Authentication authentication;
};
constexpr KeyManagement kRsnKeyManagements[] = {
    {12, kWpa3},   {13, kWpa3},   {8, kWpa3Sae},  {9, kWpa3Sae}, {24, kWpa3Sae}, {25, kWpa3Sae},
    {18, kOwe},    {1, kRsna},    {3, kRsna},     {5, kRsna},    {11, kRsna},    {2, kRsnaPsk},
    {4, kRsnaPsk}, {6, kRsnaPsk}, {19, kRsnaPsk}, {20, kRsnaPsk}};
constexpr KeyManagement kWpaKeyManagements[] = {{1, kWpa}, {2, kWpaPsk}};
constexpr std::uint8_t kCipherSuites[] = {9, 10, 8, 4, 2, 5, 1};

constexpr std::uint8_t kLikeGroup = 0;
constexpr std::uint8_t kForeign = 255;

// Who has defined a suite: the first three bytes of its selector. The last one is its number.
using Definer = std::array<std::uint8_t, 3>;
constexpr Definer kRsnDefiner = {0x00, 0x0F, 0xAC};
constexpr Definer kWpaDefiner = {0x00, 0x50, 0xF2};

// The numbers of one definer's suites; kForeign for all others.
class SuiteReader {
 public:
  SuiteReader(byte_range_t rest, const Definer& definer) : rest_(rest), definer_(definer) {}

  std::vector<std::uint8_t> List() {
    if (rest_.size() < 2) return {};
    const std::size_t count = rest_[0] | rest_[1] << 8;
    rest_.remove_prefix(2);
    return Take(count);
  }
  std::vector<std::uint8_t> Take(std::size_t count) {
    std::vector<std::uint8_t> suites;
    for (; count != 0 && rest_.size() >= 4; --count, rest_.remove_prefix(4)) {
      const bool is_known = std::equal(definer_.begin(), definer_.end(), rest_.begin());
      suites.push_back(is_known ? rest_[3] : kForeign);
    }
    return suites;
  }

 private:
  byte_range_t rest_;
  const Definer& definer_;
};

// The suites follow a start of that size. `protection` is what those mean that aren't there.
BssProtection ReadProtection(byte_range_t element, std::size_t start, const Definer& definer,
                             std::span<const KeyManagement> key_managements,
                             BssProtection protection) {
  element.remove_prefix(start);
  SuiteReader reader(element, definer);
  const std::vector<std::uint8_t> group = reader.Take(1);
  std::vector<std::uint8_t> pairwise = reader.List();
  const std::vector<std::uint8_t> offered = reader.List();
  if (std::ranges::count(pairwise, kLikeGroup) != 0) pairwise = group;

  if (const auto best = std::ranges::find_first_of(kCipherSuites, pairwise);
      best != std::end(kCipherSuites)) {
    protection.cipher = Cipher{*best};
  }
  const auto best = std::ranges::find_first_of(key_managements, offered, {}, &KeyManagement::suite);
  if (best != key_managements.end()) protection.authentication = best->authentication;
  return protection;
}

// The reader leaves the last byte out, so it is given one more.
class ElementsOf {
 public:
  explicit ElementsOf(const WirelessBss& bss) : bytes_(bss.elements) { bytes_.push_back(0); }

  InformationElements::Element Find(InformationElements::Id id,
                                    std::initializer_list<std::uint8_t> start = {}) const {
    return InformationElements(bytes_).Find(id, start);
  }

 private:
  std::vector<std::uint8_t> bytes_;
};

string_t SsidOf(const ElementsOf& elements) {
  const byte_range_t name = elements.Find(InformationElements::kSsid).body;
  // A network that hides its name sends none, or as many zeros.
  if (std::ranges::count(name, 0) == static_cast<std::ptrdiff_t>(name.size())) return {};
  return string_t(reinterpret_cast<const char*>(name.data()), name.size());
}

vector_t<std::uint16_t> RatesOf(const ElementsOf& elements) {
  constexpr std::uint8_t kBasic = 0x80;
  constexpr std::uint8_t kFirstSelector = kBasic | 122;  // from there on no rates but conditions
  vector_t<std::uint16_t> rates;
  for (const auto id :
       {InformationElements::kSupportedRates, InformationElements::kExtendedSupportedRates}) {
    for (const std::uint8_t rate : elements.Find(id).body) {
      if (rate >= kFirstSelector) continue;
      rates.push_back((rate & ~kBasic) | (rate & kBasic ? 0x8000 : 0));
    }
  }
  std::ranges::sort(rates, {}, [](std::uint16_t rate) { return rate & 0x7FFF; });
  return rates;
}

Phy PhyOf(const ElementsOf& elements, std::uint32_t frequency,
          const vector_t<std::uint16_t>& rates) {
  constexpr std::uint8_t kHeCapabilities = 35;
  constexpr std::uint8_t kEhtCapabilities = 108;
  constexpr std::uint16_t kFastestOfB = 22;
  const auto has = [&](InformationElements::Id id, std::initializer_list<std::uint8_t> start = {}) {
    return elements.Find(id, start).found;
  };
  if (frequency >= 57'000'000) return kDmg;
  if (has(InformationElements::kExtension, {kEhtCapabilities})) return kEht;
  if (has(InformationElements::kExtension, {kHeCapabilities})) return kHe;
  if (has(InformationElements::kVhtCapabilities)) return kVht;
  if (has(InformationElements::kHtCapabilities)) return kHt;
  if (frequency >= 5'000'000) return kOfdm;
  return rates.empty() || (rates.back() & 0x7FFF) > kFastestOfB ? kErp : kHrDsss;
}

}  // namespace

BssProtection ProtectionOf(const WirelessBss& bss) {
  const ElementsOf elements(bss);
  if (const auto rsn = elements.Find(InformationElements::kRsn, {1, 0}); rsn.found) {
    return ReadProtection(rsn.body, 2, kRsnDefiner, kRsnKeyManagements, {true, kRsna, kCcmp});
  }
  if (const auto wpa = elements.Find(InformationElements::kVendor, {0x00, 0x50, 0xF2, 1, 1, 0});
      wpa.found) {
    return ReadProtection(wpa.body, 6, kWpaDefiner, kWpaKeyManagements, {true, kWpa, kTkip});
  }
  return bss.needs_key ? BssProtection{true, kOpen, kWep} : BssProtection();
}

BssEntry ToBssEntry(const WirelessBss& bss) {
  const ElementsOf elements(bss);
  BssEntry entry;
  entry.ssid = SsidOf(elements);
  entry.bssid = bss.id;
  entry.rssi = bss.signal;
  entry.linkQuality = LinkQuality(bss.signal);
  entry.frequency = bss.frequency;
  entry.rates = RatesOf(elements);
  entry.phy = PhyOf(elements, bss.frequency, entry.rates);
  entry.elements.append(bss.elements.begin(), bss.elements.end());
  return entry;
}

std::uint32_t LinkQuality(std::int32_t signal) { return std::clamp(signal + 100, 0, 50) * 2; }

}  // namespace network_services
