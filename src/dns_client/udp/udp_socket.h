// An IPv4 UDP socket for one query. It is made, used and destroyed on the I/O thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>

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
  struct Datagram {
    std::span<const std::uint8_t> bytes;
    oxu::ip_endpoint_t sender;
  };

  UdpSocket(oxu::IIoContextProvider& io, oxu::CancellationToken token);

  int native_handle() const { return socket_->native_handle(); }

  oxu::Step<> AsyncWriteTo(oxu::ip_endpoint_t endpoint, std::span<const std::uint8_t> bytes);
  // What doesn't fit into the buffer is lost.
  oxu::Step<Datagram> AsyncRead(std::span<std::uint8_t> into);

 private:
  void Check(const boost::system::error_code& error, const char* text) const;

  const oxu::CancellationToken token_;
  const std::shared_ptr<boost::asio::ip::udp::socket> socket_;  // shared with a posted close
  const oxu::CancellationRegistration on_stop_;
};

}  // namespace dns_client
