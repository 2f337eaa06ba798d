// Wireless things in trace lines.
#pragma once

#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/network_info/wlan_api.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// 3(Disconnected Connected )
struct WlanStatusText {
  std::uint32_t status;
};
oxu::TraceStream& operator<<(oxu::TraceStream& line, WlanStatusText text);

// Anyone in range chooses its octets, so all but printable ASCII are escaped.
struct SsidText {
  oxu::string_view_t ssid;
};
oxu::TraceStream& operator<<(oxu::TraceStream& line, SsidText text);

struct BssidText {
  wlan_api::Bssid bssid;
};
oxu::TraceStream& operator<<(oxu::TraceStream& line, const BssidText& text);

oxu::TraceStream& operator<<(oxu::TraceStream& line, const WlanNetwork& network);
oxu::TraceStream& operator<<(oxu::TraceStream& line, const oxu::vector_t<WlanNetwork>& networks);

namespace wlan_api {

oxu::TraceStream& operator<<(oxu::TraceStream& line, const AvailableNetwork& network);
oxu::TraceStream& operator<<(oxu::TraceStream& line, const Notification& notification);

}  // namespace wlan_api
}  // namespace network_services
