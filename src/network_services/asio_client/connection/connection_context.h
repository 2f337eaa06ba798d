// Getting a connection to a host that has several addresses: an idle one, or else a new one.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "network_services/asio_client/connection/tcp_connection_pool.h"
#include "oxu/threading/io_context/timers.h"

namespace network_casablanca {

class ConnectionContext {
 public:
  struct Parameters {
    oxu::string_t scheme;  // of the request: with "https" an idle connection must have TLS
    oxu::string_t host;    // of the server, also when the addresses are a proxy's
    std::uint16_t port = 0;
    std::uint32_t scope_id = 0;    // of IPv6 addresses: the interface on which a link-local one is
    oxu::string_t partition = {};  // see ConnectionKey
    TcpConnectionPool* pool = nullptr;  // null: the connection must be a new one
    // Milliseconds from the context's making. Each address but the last may take half of the rest.
    std::optional<std::uint64_t> timeout = {};
    std::function<void(const oxu::ip_endpoint_t&)> on_connecting = {};
  };

  ConnectionContext(oxu::TracerRef tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                    Parameters parameters);
  ~ConnectionContext();

  // Tries the addresses in order. Fails as the last one did, with eTimeout when its time ran out,
  // and with eCouldntConnect when there is none.
  oxu::Step<std::shared_ptr<TcpSocket>> AsyncConnect(std::span<const oxu::ip_t> addresses,
                                                     const oxu::CancellationToken& token);

 private:
  oxu::ip_endpoint_t EndpointOf(const oxu::ip_t& address) const;
  std::shared_ptr<TcpSocket> FindIdleConnection(std::span<const oxu::ip_t> addresses) const;
  oxu::Step<std::shared_ptr<TcpSocket>> Connect(oxu::ip_endpoint_t endpoint, bool is_last,
                                                const oxu::CancellationToken& token);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const Parameters parameters_;
  const std::optional<oxu::Deadline> deadline_;
};

}  // namespace network_casablanca
