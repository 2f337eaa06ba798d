// HTTP/1.1 over one connection.
#pragma once

#include <memory>

#include "network_services/asio_client/connection/tcp_socket.h"
#include "network_services/asio_client/http1/request_head.h"
#include "network_services/asio_client/request/http_transport.h"
#include "network_services/asio_client/transport/transport_settings.h"

namespace network_casablanca {

// Raises what MakeRequestHead raises. Whether the connection is kept afterwards is the caller's
// decision: see CanReuseConnection.
oxu::ObjectPtr<IHttpTransport> CreateHttp1Transport(const TransportSettings& settings,
                                                    std::shared_ptr<TcpSocket> connection,
                                                    Http1Route route);

}  // namespace network_casablanca
