#include "dns_client/udp/udp_socket.h"

#include <boost/asio/dispatch.hpp>

#include "network_services/socket/boost_error.h"
#include "network_services/socket/endpoints.h"
#include "oxu/threading/io_context/await_asio.h"
#include "platform/resolver/datagram_socket.h"

namespace dns_client {

using namespace oxu;
using boost::asio::ip::udp;

namespace {

std::shared_ptr<udp::socket> Open(IIoContextProvider& io) {
  auto socket = std::make_shared<udp::socket>(io.GetIoContext());
  int descriptor = -1;
  const platform::Error failure = platform::OpenDatagramSocket(&descriptor);
  if (failure != platform::kNoError) ThrowOsResult({failure});
  boost::asio::detail::socket_holder holder(descriptor);
  boost::system::error_code error;
  socket->assign(udp::v4(), descriptor, error);
  if (!error) {
    holder.release();
    socket->non_blocking(true, error);
  }
  if (error) throw network_services::BoostErrorCodeException(error, "");
  return socket;
}

}  // namespace

bool UdpSocket::HasRoomFor(std::size_t count) {
  return count_ == 0 || count_ + count <= platform::MostDescriptors() / 2;
}

UdpSocket::UdpSocket(IIoContextProvider& io, CancellationToken token)
    : token_(std::move(token)), socket_(Open(io)), on_stop_(token_, [this] {
        boost::asio::dispatch(socket_->get_executor(), [socket = socket_] {
          boost::system::error_code ignored;
          socket->close(ignored);
        });
      }) {
  ++count_;
}

void UdpSocket::Connect(const ip_endpoint_t& server) {
  boost::system::error_code error;
  socket_->connect(network_services::ToAsioEndpoint<udp>(server), error);
  Check(error, "writeto failed");
}

void UdpSocket::Reconnect(const ip_endpoint_t& server) {
  const platform::Error failure = platform::Disconnect(native_handle());
  if (failure != platform::kNoError) ThrowOsResult({failure});
  Connect(server);
}

void UdpSocket::Write(std::span<const std::uint8_t> bytes) {
  boost::system::error_code error;
  socket_->send(boost::asio::buffer(bytes.data(), bytes.size()), 0, error);
  if (error == boost::asio::error::would_block || error == boost::asio::error::no_buffer_space) {
    return;
  }
  Check(error, "writeto failed");
}

Step<std::span<const std::uint8_t>> UdpSocket::AsyncRead(std::span<std::uint8_t> into) {
  if (token_.IsStopRequested()) throw ResultCodeException(eCancelled);
  const boost::asio::mutable_buffer buffer(into.data(), into.size());
  const auto [error, count] = co_await socket_->async_receive(buffer, kAwait);
  Check(error, "read failed");
  co_return into.first(count);
}

void UdpSocket::Check(const boost::system::error_code& error, const char* text) const {
  if (!error) return;
  if (token_.IsStopRequested()) throw ResultCodeException(eCancelled, ErrorMessage(text));
  throw network_services::BoostErrorCodeException(error, text);
}

}  // namespace dns_client
