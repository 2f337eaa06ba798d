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
  if (error) throw network_services::BoostErrorCodeException(error, "");
  holder.release();
  return socket;
}

}  // namespace

UdpSocket::UdpSocket(IIoContextProvider& io, CancellationToken token)
    : token_(std::move(token)), socket_(Open(io)), on_stop_(token_, [this] {
        boost::asio::dispatch(socket_->get_executor(), [socket = socket_] {
          boost::system::error_code ignored;
          socket->close(ignored);
        });
      }) {}

Step<> UdpSocket::AsyncWriteTo(ip_endpoint_t endpoint, std::span<const std::uint8_t> bytes) {
  if (token_.IsStopRequested()) throw ResultCodeException(eCancelled);
  const udp::endpoint receiver = network_services::ToAsioEndpoint<udp>(endpoint);
  const boost::asio::const_buffer buffer(bytes.data(), bytes.size());
  const auto [error, count] = co_await socket_->async_send_to(buffer, receiver, kAwait);
  Check(error, "writeto failed");
}

Step<UdpSocket::Datagram> UdpSocket::AsyncRead(std::span<std::uint8_t> into) {
  if (token_.IsStopRequested()) throw ResultCodeException(eCancelled);
  udp::endpoint sender;
  const boost::asio::mutable_buffer buffer(into.data(), into.size());
  const auto [error, count] = co_await socket_->async_receive_from(buffer, sender, kAwait);
  Check(error, "read failed");
  co_return Datagram{into.first(count), network_services::FromAsioEndpoint(sender)};
}

void UdpSocket::Check(const boost::system::error_code& error, const char* text) const {
  if (!error) return;
  if (token_.IsStopRequested()) throw ResultCodeException(eCancelled, ErrorMessage(text));
  throw network_services::BoostErrorCodeException(error, text);
}

}  // namespace dns_client
