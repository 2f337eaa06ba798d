// An IPv4 UDP socket for one query. It is made, used and destroyed on the I/O thread.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include <boost/asio/ip/udp.hpp>

#include <oxu/runtime/value/ip_address.h>

#include "oxu/runtime/sync/cancellation.h"
#include "oxu/threading/io_context/io_context_provider.h"
#include "oxu/threading/io_context/step.h"

namespace dns_client {

// The token closes it, from any thread: its operations then raise eCancelled. Other failures are a
// BoostErrorCodeException, among them a port that turns out to be closed.
class UdpSocket {
 public:
  // On any thread. Half of the process's descriptors are left to the rest of it. While there are no
  // such sockets, one may try with whatever there is.
  static bool HasRoomFor(std::size_t count);

  // Raises eInsufficientResources when the process has no free descriptor.
  UdpSocket(oxu::IIoContextProvider& io, oxu::CancellationToken token);
  ~UdpSocket() { --count_; }

  int native_handle() const { return socket_->native_handle(); }

  // Before anything is sent. The system then drops what others than the server send.
  void Connect(const oxu::ip_endpoint_t& server);
  // The same once more, from the address that the machine has now.
  void Reconnect(const oxu::ip_endpoint_t& server);
  // Never waits: a datagram that the system has no room for is lost, like those on the way.
  void Write(std::span<const std::uint8_t> bytes);
  // The next datagram. What doesn't fit into the buffer is lost.
  oxu::Step<std::span<const std::uint8_t>> AsyncRead(std::span<std::uint8_t> into);

 private:
  void Check(const boost::system::error_code& error, const char* text) const;

  inline static std::atomic<std::size_t> count_ = 0;

  const oxu::CancellationToken token_;
  const std::shared_ptr<boost::asio::ip::udp::socket> socket_;  // shared with a posted close
  const oxu::CancellationRegistration on_stop_;
};

}  // namespace dns_client
