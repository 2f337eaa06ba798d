// Channel numbers from frequencies.
#pragma once

#include <oxu/network_services/network_info/wlan.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// In the 2.4, 5 and 6 GHz bands; 0 for a frequency that is the centre of none.
std::uint16_t ChannelAt(std::uint32_t megahertz);

// Gives an access point whose beacon names no current channel the one of its frequency, unless that
// is its primary channel.
void FitChannel(oxu::TracerRef tracer, WlanAccessPoint& point);

}  // namespace network_services
