// What both protocols ask of a request before any of it is sent.
#pragma once

#include <cstdint>
#include <string_view>

#include "network_services/asio_client/request/request_settings.h"

namespace network_casablanca {

// Raises eUnexpected for a value that is no method.
std::string_view GetMethodName(const RequestSettings& request);

// Raises eInvalidArgument when there is a control character in a header, or that or a blank in a
// header's name, the target or the authority: with it a caller's text could pass for more lines.
void CheckRequestText(const RequestSettings& request, std::string_view target,
                      std::string_view authority);

// Of a request that has a body. Raises eInvalidArgument when that doesn't know its size.
std::uint64_t GetBodySize(oxu::TracerRef tracer, const RequestSettings& request);

}  // namespace network_casablanca
