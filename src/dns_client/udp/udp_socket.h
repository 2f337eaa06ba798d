// UDP sockets to IPv4 servers. They are made, used and destroyed on the I/O thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include <boost/asio/ip/udp.hpp>

#include <oxu/dns_client/resolver.h>

#include "oxu/threading/io_context/io_context_provider.h"
#include "oxu/threading/io_context/task.h"

namespace dns_client {

// Open for as long as somebody holds it. Failures are a BoostErrorCodeException.
class UdpSocket {
 public:
  class Listener {
   public:
    virtual void OnReceived(std::span<const std::uint8_t> datagram) = 0;
    // The server's port is closed, or there is no way to it.
    virtual void OnFailure(const boost::system::error_code& error) = 0;

   protected:
    ~Listener() = default;
  };

  // Raises eInsufficientResources when the process has no free descriptor, and what the callback,
  // which may be null, has against the socket.
  UdpSocket(oxu::IIoContextProvider& io, const oxu::ip_endpoint_t& server,
            IDnsSocketCallback* callback);
  ~UdpSocket();

  const oxu::ip_endpoint_t& server() const { return server_; }

  // From now on it hears what the server sends, and nobody else.
  void Add(std::weak_ptr<Listener> listener);
  std::size_t CountListeners() const { return listeners_.size(); }
  // Whether there has ever been more than one: what arrives may be for somebody who has gone.
  bool is_shared() const { return is_shared_; }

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
  std::vector<std::weak_ptr<Listener>> listeners_;
  bool is_shared_ = false;
};

// Those of one client. Each listener has one of its own, with a port that is hard to guess, until a
// server has an eighth of the process's descriptors: then its listeners share them.
class UdpSockets {
 public:
  explicit UdpSockets(std::shared_ptr<oxu::IIoContextProvider> io) : io_(std::move(io)) {}

  // Raises what the socket's constructor does.
  std::shared_ptr<UdpSocket> Get(const oxu::ip_endpoint_t& server, IDnsSocketCallback* callback);

 private:
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  std::vector<std::weak_ptr<UdpSocket>> open_;
};

}  // namespace dns_client
