// The options of an easy handle that follow from a request and its proxy: all but the callbacks and
// what concerns TLS.
#pragma once

#include "network_services/curl_client/engine/curl_handles.h"
#include "network_services/curl_client/request.h"
#include "network_services/curl_client/route/proxy_route.h"

namespace network_services::http_client {

void PrepareCurlRequest(CurlRequestHandles& handles, Request& request,
                        const CurlProxyRecord& proxy);

// Of what is left of the request's time by now.
void SetTimeouts(CurlRequestHandles& handles, const Request& request);

}  // namespace network_services::http_client
