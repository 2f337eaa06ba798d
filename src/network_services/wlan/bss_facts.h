// What a network's presence on the air says of its protection and its radio.
#pragma once

#include <oxu/network_services/network_info/wlan_api.h>

#include "platform/network/wireless_devices.h"

namespace network_services {

struct BssProtection {
  bool enabled = false;
  wlan_api::Authentication authentication = wlan_api::kOpen;
  wlan_api::Cipher cipher = wlan_api::kNoCipher;
};

// The best that it offers, which is what a client picks.
BssProtection ProtectionOf(const oxu::platform::WirelessBss& bss);

// As the IWlanApi tells it.
wlan_api::BssEntry ToBssEntry(const oxu::platform::WirelessBss& bss);

// From 0 to 100, for -100 to -50 dBm.
std::uint32_t LinkQuality(std::int32_t signal);

}  // namespace network_services
