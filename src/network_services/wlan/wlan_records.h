// From what the IWlanApi tells to what the provider answers.
#pragma once

#include <span>

#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/network_info/wlan_api.h>

namespace network_services {

WlanAuthentication ToAuthentication(wlan_api::Authentication algorithm);
WlanAdapterState ToAdapterState(std::uint32_t state);

// None for a type that isn't known.
std::span<const WlanBand> BandsOf(wlan_api::Phy phy);

// The octets that count.
oxu::string_view_t SsidOf(const oxu::string_t& ssid);
oxu::string_view_t SsidOf(const WlanNetwork& network);

// A disconnected network of which nothing else is known.
WlanNetwork MakeNetwork(const oxu::guid_t& adapter, const oxu::string_t& ssid);
// One in range, as disconnected.
WlanNetwork MakeNetwork(const oxu::guid_t& adapter, const wlan_api::AvailableNetwork& network);
// One of its access points.
WlanNetwork MakeNetwork(const oxu::guid_t& adapter, const wlan_api::AvailableNetwork& network,
                        const wlan_api::BssEntry& entry);
// The connected one.
WlanNetwork MakeNetwork(const oxu::guid_t& adapter, const oxu::string_t& ssid,
                        const wlan_api::Connection& connection);

// Without what its information elements say.
WlanAccessPoint MakeAccessPoint(const wlan_api::BssEntry& entry);

}  // namespace network_services
