// The request line and the headers of an HTTP/1.1 request.
#pragma once

#include <cstdint>
#include <string>

#include "network_services/asio_client/request/request_settings.h"

namespace network_casablanca {

// Whom the request is handed to.
enum class Http1Route {
  kServer,
  kProxy,   // which is told the whole URL, unless that is https
  kTunnel,  // a proxy that is asked for a tunnel to the URL's host
};

struct RequestHead {
  oxu::string_t text;  // with the empty line, in SecretMemory
  std::uint64_t contentLength = 0;
  bool expectsContinue = false;
};

// Raises what the checks of request_checks.h raise, and what RequestTarget does.
RequestHead MakeRequestHead(oxu::TracerRef tracer, oxu::string_view_t url,
                            const RequestSettings& request, Http1Route route);

}  // namespace network_casablanca
