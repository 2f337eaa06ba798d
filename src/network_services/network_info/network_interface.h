// The machine's adapters as plain records.
#pragma once

#include <oxu/network_services/network_info/network_adapters.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// Raises oxu::exception with the system's error.
oxu::vector_t<NetworkAdapter> EnumerateAdapters();

oxu::TraceStream& operator<<(oxu::TraceStream& line, const NetworkAdapter& adapter);

}  // namespace network_services
