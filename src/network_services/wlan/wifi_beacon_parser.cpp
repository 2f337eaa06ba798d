#include "network_services/wlan/wifi_beacon_parser.h"

#include <bit>

#include "network_services/wlan/information_elements.h"
#include "oxu/runtime/object/object.h"

namespace network_services {

using namespace oxu;

namespace {

using Element = InformationElements::Element;
using enum InformationElements::Id;

constexpr std::uint8_t kHeCapabilitiesExtension = 35;

// Mbit/s for one spatial stream. HT: by MCS, at 20 MHz with the long and the short guard interval
// and then at 40 MHz. VHT: MCS 9, at 40, 80 and 160 MHz likewise. HE: MCS 11 at 20 MHz.
constexpr double kHtRates[8][4] = {{6.5, 7.2, 13.5, 15.0},     {13.0, 14.4, 27.0, 30.0},
                                   {19.5, 21.7, 40.5, 45.0},   {26.0, 28.9, 54.0, 60.0},
                                   {39.0, 43.3, 81.0, 90.0},   {52.0, 57.8, 108.0, 120.0},
                                   {58.5, 65.0, 121.5, 135.0}, {65.0, 72.2, 135.0, 150.0}};
constexpr double kVhtRates[3][2] = {{180.0, 200.0}, {390.0, 433.3}, {780.0, 866.7}};
constexpr double kHeRate = 143.4;

// In 500 kbit/s.
constexpr std::uint8_t kLegacyRates[] = {2,  3,  4,  5,  6,  9,  11, 12, 18, 22,
                                         24, 27, 36, 44, 48, 54, 66, 72, 96, 108};

// How many streams of a VHT or HE map, of two bits for each, go up to the highest MCS.
int CountFullStreams(byte_range_t map) {
  int streams = 0;
  for (const std::uint8_t byte : map) {
    for (int shift = 0; shift < 8; shift += 2) streams += (byte >> shift & 3) == 2;
  }
  return streams;
}

result_t SkipFrameHeader(TracerRef tracer, byte_range_t& frame) {
  if (const unsigned version = frame[0] & 3; version != 0) {
    Trace(tracer, kTraceError)
        << "WiFiBeaconParser::InitBeaconFrameInternal\tNot supported beaconFrame.protocolVersion: "
        << version;
    return eNotSupported;
  }
  constexpr std::uint8_t kControlFrameExtension = 0x64;  // has no Order flag
  constexpr std::size_t kFixedFields = 12;
  const bool has_ht_control = frame[0] != kControlFrameExtension && (frame[1] & 0x80);
  const std::size_t start = (has_ht_control ? 28 : 24) + kFixedFields;
  if (start >= frame.size()) return eInvalidArgument;
  frame.remove_prefix(start);
  return sOk;
}

class BeaconReader {
 public:
  BeaconReader(TracerRef tracer, byte_range_t elements, WlanAccessPoint& out)
      : tracer_(tracer), elements_(elements), ht_(elements_.Find(kHtCapabilities)), out_(out) {}

  result_t Read() {
    if (out_.ssid.empty()) {
      const Element ssid = elements_.Find(kSsid);
      if (!ssid.whole) return ssid.found ? eNumericOverflow : eNotFound;
      out_.ssid.assign(reinterpret_cast<const char*>(ssid.body.data()), ssid.body.size());
    }

    const Element ht_operation = elements_.Find(kHtOperation);
    out_.currentChannel = ChannelOf(elements_.Find(kDsParameterSet));
    out_.primaryChannel = ChannelOf(ht_operation);
    out_.spatialStreams.reset();
    if (const byte_range_t masks = HtStreamMasks(); !masks.empty()) {
      out_.spatialStreams = static_cast<std::uint8_t>(masks.size());
    }
    FillBandwidthAndMaxRate();
    FillRoamingStandards();
    if (double& lowest = out_.linkMinSpeed; lowest == 0) {
      ForEachLegacyRate([&](double rate) { lowest = lowest == 0 ? rate : std::min(lowest, rate); });
    }
    if (ht_operation.Byte(5)) out_.htOperationFlag5 = ht_operation.Has(5, 0x40);
    if (ht_operation.Byte(4)) out_.htOperationFlag4 = ht_operation.Has(4, 0x01);
    return sOk;
  }

 private:
  static optional_t<std::uint16_t> ChannelOf(const Element& element) {
    if (element.body.empty()) return std::nullopt;
    return element.body[0];
  }

  // For each stream that can be received, a bit for each MCS.
  byte_range_t HtStreamMasks() const {
    byte_range_t masks = ht_.Range(3, 4);
    while (!masks.empty() && masks[masks.size() - 1] == 0) masks = masks.first(masks.size() - 1);
    return masks;
  }

  // By the newest standard that gives a rate.
  void FillBandwidthAndMaxRate() {
    if (FillHe()) return;
    const bool ht40 = ht_.Has(0, 0x02);
    const bool short_guard = ht_.Has(0, ht40 ? 0x40 : 0x20);
    if (!FillBandwidthVht()) {
      out_.bandwidth = ht40 ? WlanChannelWidth::k40MHz : WlanChannelWidth::k20MHz;
    } else if (FillRateVht(short_guard)) {
      return;
    }
    if (const byte_range_t masks = HtStreamMasks(); !masks.empty()) {
      // The highest MCS of a run of them from 0 on.
      const int mcs = std::bit_width(masks[masks.size() - 1] + 1u) - 2;
      out_.linkMaxSpeed = kHtRates[mcs][ht40 * 2 + short_guard] * masks.size();
      return;
    }
    ForEachLegacyRate([&](double rate) { out_.linkMaxSpeed = std::max(out_.linkMaxSpeed, rate); });
  }

  // The width of an HE channel isn't derived: each counts as 20 MHz.
  bool FillHe() {
    const int streams =
        CountFullStreams(elements_.Find(kExtension, {kHeCapabilitiesExtension}).Range(20, 2));
    if (streams == 0) return false;
    out_.bandwidth = WlanChannelWidth::k20MHz;
    out_.linkMaxSpeed = kHeRate * streams;
    return true;
  }

  bool FillBandwidthVht() {
    const std::optional<std::uint8_t> width = elements_.Find(kVhtOperation).Byte(0);
    if (width == 0) {
      out_.bandwidth = WlanChannelWidth::k40MHz;
      return true;
    }
    const std::optional<std::uint8_t> capabilities = elements_.Find(kVhtCapabilities).Byte(0);
    if (!width || !capabilities) return false;
    const unsigned widths = *capabilities & 0x0C;
    if (width != 1 || widths == 0x0C) {
      Trace(tracer_, kTraceError)
          << "WiFiBeaconParser::FillBandwidthVHT\tNot supported channelWidth: " << *width
          << ", channelWidthCapabilities: " << widths;
      return false;
    }
    out_.bandwidth = widths == 0   ? WlanChannelWidth::k80MHz
                     : widths == 4 ? WlanChannelWidth::k160MHz
                                   : WlanChannelWidth::k80Plus80MHz;
    return true;
  }

  bool FillRateVht(bool short_guard) {
    const int streams = CountFullStreams(elements_.Find(kVhtCapabilities).Range(8, 2));
    if (streams == 0) return false;
    const int row = out_.bandwidth == WlanChannelWidth::k40MHz   ? 0
                    : out_.bandwidth == WlanChannelWidth::k80MHz ? 1
                                                                 : 2;
    out_.linkMaxSpeed = kVhtRates[row][short_guard] * out_.spatialStreams.value_or(streams);
    return true;
  }

  void FillRoamingStandards() {
    using enum WlanRoamingStandard;
    vector_t<WlanRoamingStandard>& standards = out_.roamingStandards;
    standards.clear();
    if (elements_.Find(kExtendedCapabilities).Has(2, 0x08)) standards.push_back(kBssTransition);
    if (elements_.Find(kRmEnabledCapabilities).Has(0, 0x02)) standards.push_back(kNeighborReport);
    if (elements_.Find(kMobilityDomain).Has(2, 0x01)) standards.push_back(kFastTransition);
  }

  template <class Visit>
  void ForEachLegacyRate(Visit visit) const {
    for (const auto id : {kSupportedRates, kExtendedSupportedRates}) {
      const Element rates = elements_.Find(id);
      if (!rates.whole) continue;
      for (const std::uint8_t octet : rates.body) {
        const std::uint8_t rate = octet & 0x7F;  // the top bit marks a basic rate
        if (std::ranges::binary_search(kLegacyRates, rate)) {
          visit(rate * 0.5);
        } else {
          Trace(tracer_, kTraceError)
              << "WiFiBeaconParser::IdToRate\tNot supported rate id: " << octet;
        }
      }
    }
  }

  const TracerRef tracer_;
  const InformationElements elements_;
  const Element ht_;
  WlanAccessPoint& out_;
};

class WiFiBeaconParser : public Implements<IWiFiBeaconParser> {
 public:
  explicit WiFiBeaconParser(const ConstructionContext& context) : tracer_(GetTracer(context)) {}

  result_t ParseBeaconFrame(byte_range_t input, bool is_full_frame,
                            WlanAccessPoint* access_point) override {
    return Guarded(tracer_, nullptr, [&] {
      return network_services::ParseBeaconFrame(tracer_, input, is_full_frame, *access_point);
    });
  }

 private:
  const ObjectPtr<ITracer> tracer_;
};

}  // namespace

result_t ParseBeaconFrame(TracerRef tracer, byte_range_t input, bool is_full_frame,
                          WlanAccessPoint& access_point) {
  if (input.size() < 2) return eInvalidArgument;
  if (is_full_frame) {
    if (const result_t result = SkipFrameHeader(tracer, input); Failed(result)) return result;
  }
  return BeaconReader(tracer, input, access_point).Read();
}

IObject* CreateWiFiBeaconParser(const ConstructionContext& context) {
  return Object<WiFiBeaconParser>::New(context).relinquish();
}

}  // namespace network_services
