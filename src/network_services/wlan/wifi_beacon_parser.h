// What an IEEE 802.11 beacon tells of its radio.
#pragma once

#include <oxu/network_services/network_info/wlan.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/value/range.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// As IWiFiBeaconParser has it. Raises std::bad_alloc.
oxu::result_t ParseBeaconFrame(oxu::TracerRef tracer, oxu::byte_range_t input, bool is_full_frame,
                               WlanAccessPoint& access_point);

oxu::IObject* CreateWiFiBeaconParser(const oxu::ConstructionContext& context);

}  // namespace network_services
