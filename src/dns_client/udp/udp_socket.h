// UDP sockets to IPv4 servers. They are made, used and destroyed on the I/O thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include <boost/asio/ip/udp.hpp>

#include <oxu/runtime/value/ip_address.h>

#include "oxu/threading/io_context/io_context_provider.h"
#include "oxu/threading/io_context/task.h"

namespace dns_client {

class SingleDnsResolve;

// Open for as long as somebody holds it. Failures are a BoostErrorCodeException.
class UdpSocket {
 public:
  // Raises eInsufficientResources when the process has no free descriptor.
  UdpSocket(oxu::IIoContextProvider& io, const oxu::ip_endpoint_t& server);
  ~UdpSocket();

  const oxu::ip_endpoint_t& server() const { return server_; }
  int descriptor() const { return socket_->native_handle(); }
  // A random number, from which the ids of its queries follow.
  std::uint16_t secret() const { return secret_; }

  // From now on it hears what the server sends, and nobody else.
  void Add(std::weak_ptr<SingleDnsResolve> listener);
  std::size_t CountListeners() const { return listeners_.size(); }

  // Never waits: a datagram that the system has no room for is lost, like those on the way.
  void Send(std::span<const std::uint8_t> bytes);

 private:
  friend class UdpSockets;
  using Socket = boost::asio::ip::udp::socket;

  // Until nobody holds it any more.
  static oxu::Branch<> Read(std::weak_ptr<UdpSocket> weak, std::shared_ptr<Socket> socket);
  boost::system::error_code Write(std::span<const std::uint8_t> bytes);

  const oxu::ip_endpoint_t server_;
  const std::shared_ptr<Socket> socket_;  // shared with Read
  std::uint16_t secret_;
  std::vector<std::weak_ptr<SingleDnsResolve>> listeners_;
};

// Those of one client. Each listener has one of its own, with a port that is hard to guess, until a
// server has an eighth of the process's descriptors: then its listeners share them.
class UdpSockets {
 public:
  // Raises what the socket's constructor does.
  std::shared_ptr<UdpSocket> Get(oxu::IIoContextProvider& io, const oxu::ip_endpoint_t& server);

 private:
  std::vector<std::weak_ptr<UdpSocket>> open_;
};

}  // namespace dns_client
