#include "network_services/wlan/access_point_cache.h"

#include <tuple>

#include "network_services/wlan/channels.h"
#include "network_services/wlan/wifi_beacon_parser.h"
#include "network_services/wlan/wlan_records.h"
#include "network_services/wlan/wlan_text.h"

namespace network_services {

using namespace oxu;

namespace {

// What tells one sighting from another.
auto Reception(const WlanAccessPoint& point) {
  return std::tie(point.frequency, point.currentChannel, point.primaryChannel, point.rssi,
                  point.linkQuality);
}

}  // namespace

void AccessPointCache::Add(const wlan_api::BssEntry& seen, Time now) {
  WlanAccessPoint point = MakeAccessPoint(seen);
  if (const result_t result = ParseBeaconFrame(tracer_, seen.elements, false, point);
      Failed(result)) {
    Trace(tracer_, kTraceError) << "WlanInfoProvider::GetAccessPointsAvailableForAdapter\t"
                                << "Fail ParseBeaconFrame for WiFi AP with mac: "
                                << BssidText{seen.bssid} << ", ssid: " << SsidText{point.ssid}
                                << ", result_t: " << ResultCodeWithText{result};
    return;
  }
  const auto known = entries_.find(seen.bssid);
  if (known != entries_.end() && Reception(known->second.point) == Reception(point)) {
    known->second.last_seen = now;
  } else {
    entries_.insert_or_assign(seen.bssid, Entry{std::move(point), now, seen.elements});
  }
}

void AccessPointCache::List(const AdapterSurroundings& surroundings, Time now,
                            vector_t<WlanAccessPoint>* out) {
  Expire(now);
  for (auto& [bssid, entry] : entries_) out->push_back(Describe(entry, surroundings));
}

void AccessPointCache::List(const AdapterSurroundings& surroundings, Time now,
                            vector_t<WlanAccessPointWithIes>* out) {
  Expire(now);
  for (auto& [bssid, entry] : entries_) {
    out->push_back({Describe(entry, surroundings), std::exchange(entry.new_elements, {})});
  }
}

void AccessPointCache::Expire(Time now) {
  std::erase_if(entries_,
                [now](const auto& item) { return now - item.second.last_seen > kLifetime; });
}

WlanAccessPoint AccessPointCache::Describe(Entry& entry,
                                           const AdapterSurroundings& surroundings) const {
  const std::optional<wlan_api::Connection>& connection = surroundings.connection;
  const bool connected = connection && std::ranges::equal(connection->bssid, entry.point.bssid);
  // A hidden network keeps the name that the connection has revealed.
  if (connected && entry.point.ssid.empty()) entry.point.ssid = SsidOf(connection->ssid);

  // On a copy: with a fitted channel the entry would differ from every new sighting.
  WlanAccessPoint point = entry.point;
  if (connected) {
    point.connected = 1;
    point.rxRate = connection->rxRate;
    point.txRate = connection->txRate;
  }
  if (const auto known = surroundings.authentications.find(point.ssid);
      known != surroundings.authentications.end()) {
    point.authentication = known->second;
  }
  FitChannel(tracer_, point);
  return point;
}

}  // namespace network_services
