/*
 * Sends queries to a server and passes each datagram or error that comes back to the living
 * listeners of the socket. UdpSockets::Get opens a socket and starts Read on it, or picks an open
 * one to share; adding a listener and sending are left to the caller. Sockets and listeners are
 * held weakly here, so that letting go of the last shared pointer to a UdpSocket closes it and
 * ends Read.
 */
#include "dns_client/udp/udp_socket.h"

#include <algorithm>
#include <array>

#include "dns_client/udp/single_dns_resolve.h"
#include "network_services/socket/boost_error.h"
#include "network_services/socket/endpoints.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/await_asio.h"
#include "platform/memory/random.h"
#include "platform/resolver/datagram_socket.h"

namespace dns_client {

using namespace oxu;
using boost::asio::ip::udp;

UdpSocket::UdpSocket(IIoContextProvider& io, const ip_endpoint_t& server)
    : server_(server), socket_(std::make_shared<Socket>(io.GetIoContext())) {
  platform::RandomBytes(&secret_, sizeof secret_);
  int descriptor = -1;
  const platform::Error failure = platform::OpenDatagramSocket(&descriptor);
  if (failure != platform::kNoError) ThrowOsResult({failure});
  // Closes the descriptor if assign fails. After assign has succeeded the socket owns it, and
  // without the release it would be closed twice.
  boost::asio::detail::socket_holder holder(descriptor);
  boost::system::error_code error;
  socket_->assign(udp::v4(), descriptor, error);
  if (!error) {
    holder.release();
    // Makes send answer would_block instead of waiting, which Write relies on.
    socket_->non_blocking(true, error);
  }
  if (error) throw network_services::BoostErrorCodeException(error, "");
}

UdpSocket::~UdpSocket() {
  boost::system::error_code ignored;
  // Read may still be waiting on the Socket that it shares; closing ends that wait with
  // operation_aborted.
  socket_->close(ignored);
}

Branch<> UdpSocket::Read(std::weak_ptr<UdpSocket> weak, std::shared_ptr<Socket> socket) {
  std::array<std::uint8_t, kMaxDatagramSize> bytes;
  const boost::asio::mutable_buffer buffer(bytes.data(), bytes.size());
  for (;;) {
    const auto [error, count] = co_await socket->async_receive(buffer, kAwait);
    // Locked only after the wait and let go at the end of each round: a shared pointer held while
    // waiting would keep the socket open for good.
    const std::shared_ptr<UdpSocket> self = weak.lock();
    if (!self || error == boost::asio::error::operation_aborted) co_return;
    for (const auto& one : self->listeners_) {
      const std::shared_ptr<SingleDnsResolve> listener = one.lock();
      if (listener && error) listener->OnFailure(error);
      if (listener && !error) listener->OnReceived({bytes.data(), count});
    }
  }
}

void UdpSocket::Add(std::weak_ptr<SingleDnsResolve> listener) {
  // Listeners that are gone leave the list only here, so CountListeners may include some of them
  // until the next Add.
  std::erase_if(listeners_, [](const auto& other) { return other.expired(); });
  listeners_.push_back(std::move(listener));
}

void UdpSocket::Send(std::span<const std::uint8_t> bytes) {
  if (boost::system::error_code error = Write(bytes)) {
    // It isn't connected yet, or not from the address that the machine has now, or it was still to
    // tell of an earlier failure. The system drops what others than the server send.
    const platform::Error failure = platform::Disconnect(socket_->native_handle());
    if (failure != platform::kNoError) ThrowOsResult({failure});
    socket_->connect(network_services::ToAsioEndpoint<udp>(server_), error);
    if (!error) error = Write(bytes);
    if (error) throw network_services::BoostErrorCodeException(error, "writeto failed");
  }
}

boost::system::error_code UdpSocket::Write(std::span<const std::uint8_t> bytes) {
  boost::system::error_code error;
  socket_->send(boost::asio::buffer(bytes.data(), bytes.size()), 0, error);
  // Counted as success, so that Send neither connects again nor raises for a full buffer.
  const bool is_lost =
      error == boost::asio::error::would_block || error == boost::asio::error::no_buffer_space;
  return is_lost ? boost::system::error_code() : error;
}

std::shared_ptr<UdpSocket> UdpSockets::Get(IIoContextProvider& io, const ip_endpoint_t& server) {
  std::erase_if(open_, [](const auto& socket) { return socket.expired(); });
  std::vector<std::shared_ptr<UdpSocket>> same;
  for (const auto& weak : open_) {
    // Not null: the expired ones were erased above, and nothing in between lets go of a socket.
    std::shared_ptr<UdpSocket> socket = weak.lock();
    if (socket->server() == server) same.push_back(std::move(socket));
  }
  // With 1024 descriptors the limit is 128: as long as at most 128 sockets to this server are
  // open, another is opened, and with 129 they are shared. No socket at all is within the limit
  // too, so the last line is reached only with something to choose from.
  if (same.size() <= platform::MostDescriptors() / 8) {
    try {
      const auto opened = std::make_shared<UdpSocket>(io, server);
      open_.push_back(opened);
      UdpSocket::Read(opened, opened->socket_);
      return opened;
    } catch (...) {
      // Without a free descriptor, an open socket to the same server will do. If there is none, or
      // something else went wrong, the caller gets the exception.
      if (same.empty() || ResultOf(std::current_exception()) != eInsufficientResources) throw;
    }
  }
  return *std::ranges::min_element(same, {}, &UdpSocket::CountListeners);
}

}  // namespace dns_client
