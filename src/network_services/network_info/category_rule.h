// Which category a network of the system's list is in.
#pragma once

#include <oxu/network_services/network_info/network_category.h>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/network/network_list.h"

namespace network_services {

oxu::result_t GetCategory(oxu::TracerRef tracer, const oxu::platform::Network& network,
                          NetworkCategory* category);

// The other way round.
oxu::platform::NetworkTrust ToNetworkTrust(NetworkCategory category);

// 2(Private)
oxu::TraceStream& operator<<(oxu::TraceStream& line, NetworkCategory category);

}  // namespace network_services
