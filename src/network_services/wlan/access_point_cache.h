// The access points that one adapter has seen of late. A scan misses some, so each is kept a while.
#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>

#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/network_info/wlan_api.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// What beacons don't tell.
struct AdapterSurroundings {
  std::optional<wlan_api::Connection> connection;
  std::map<oxu::string_t, WlanAuthentication> authentications;  // by SSID
};

class AccessPointCache {
 public:
  using Time = std::chrono::steady_clock::time_point;
  static constexpr std::chrono::seconds kLifetime{10};

  explicit AccessPointCache(oxu::TracerRef tracer) : tracer_(tracer) {}

  // Leaves out an entry whose information elements can't be parsed.
  void Add(const wlan_api::BssEntry& seen, Time now);

  // Both forget what is too old, and append the rest by BSSID.
  void List(const AdapterSurroundings& surroundings, Time now, oxu::vector_t<WlanAccessPoint>* out);
  void List(const AdapterSurroundings& surroundings, Time now,
            oxu::vector_t<WlanAccessPointWithIes>* out);

 private:
  struct Entry {
    WlanAccessPoint point;
    Time last_seen;
    oxu::vector_t<std::uint8_t> new_elements;  // until they are handed out
  };

  void Expire(Time now);
  WlanAccessPoint Describe(Entry& entry, const AdapterSurroundings& surroundings) const;

  const oxu::TracerRef tracer_;
  std::map<wlan_api::Bssid, Entry> entries_;
};

}  // namespace network_services
