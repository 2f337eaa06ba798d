// Beacons, as whole frames and as their information elements.
#include <cstdint>
#include <cstdlib>

#include "network_services/wlan/wifi_beacon_parser.h"

using namespace network_services;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  for (const bool is_full_frame : {false, true}) {
    WlanAccessPoint point;
    if (oxu::Failed(ParseBeaconFrame(nullptr, {data, data + size}, is_full_frame, point))) continue;
    // Eight streams at the highest rate.
    if (point.ssid.size() >= size || point.linkMaxSpeed > 8 * 866.7) std::abort();
  }
  return 0;
}
