// Checking and converting what the operations that send a request are given.
#pragma once

#include <oxu/network_services/http/http_request.h>

namespace network_services::http_client {

// Raises eInvalidArgument for a value that is no method.
RequestType ToRequestType(RequestType type);

// The params with an address to connect to, if there is one.
HttpRequestParamsView ToParamsView(const HttpRequestParamsBase& params,
                                   const oxu::optional_t<oxu::ip_t>& address = {});

}  // namespace network_services::http_client
