// One request over one stream of a router.
#pragma once

#include <memory>

#include "network_services/asio_client/http2/http2_router.h"
#include "network_services/asio_client/request/http_transport.h"
#include "network_services/asio_client/transport/transport_settings.h"

namespace network_casablanca {

// Raises what the checks of request_checks.h raise. Until it is stopped, the transport may be
// released on the I/O thread only.
oxu::ObjectPtr<IHttpTransport> CreateHttp2Transport(const TransportSettings& settings,
                                                    std::shared_ptr<Http2Router> router);

}  // namespace network_casablanca
