// What the HTTP client gives for a request, as soon as the answer's header is there.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "network_services/asio_client/request/request_settings.h"

namespace network_casablanca {

struct HttpResponseMessage {
  HttpHeaders headers;
  std::uint16_t statusCode = 0;
  // Fills while it is read. Invalid when the request has an output of its own.
  InputStream body;
  std::optional<oxu::ip_endpoint_t> serverEndpoint;  // absent behind a proxy
  std::optional<oxu::string_t> redirectUrl;          // the location that was not followed
  std::optional<oxu::string_t> effectiveUrl;

  // Ends when all of the body is written and the client is done with the request, or fails with
  // the request's result code. Until then the body may be incomplete, whatever the status.
  oxu::Task<> bodyDone;
};

using HttpResponse = std::shared_ptr<const HttpResponseMessage>;

}  // namespace network_casablanca
