// What a server sends to an HTTP/2 session with three requests, before it hangs up. Every request
// must end, and one that succeeds must have the body that was announced.
//
// The first byte gives the size of the reads. The frames follow, each as type, flags, stream,
// length and payload: the protocol's own form of them is too hard to guess.
#include <cstdlib>
#include <string>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>

#include <oxu/runtime/text/parse_decimal.h>

#include "network_services/asio_client/connection/tcp_socket.h"
#include "network_services/asio_client/http2/http2_transport.h"
#include "network_services/socket/endpoints.h"
#include "oxu/runtime/io/buffer_io.h"
#include "oxu/threading/io_context/await_asio.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"

namespace {

using namespace network_casablanca;
using namespace oxu;
using boost::asio::ip::tcp;

std::string MakeFrames(std::string_view input) {
  std::string frames{0, 0, 0, 4, 0, 0, 0, 0, 0};  // SETTINGS
  while (input.size() >= 4) {
    const std::string_view payload = input.substr(4, static_cast<unsigned char>(input[3]));
    const char type = input[0] & 0xF, flags = input[1], stream = input[2] & 7;
    frames.append({0, 0, static_cast<char>(payload.size()), type, flags, 0, 0, 0, stream});
    frames.append(payload);
    input.remove_prefix(4 + payload.size());
  }
  return frames;
}

enum class Kind { kDownload, kIgnored, kUpload };

Task<> Ask(std::shared_ptr<IIoContextProvider> io, std::shared_ptr<Http2Router> router, Kind kind) {
  static const std::vector<std::uint8_t> upload(70'000);  // more than the first window
  RequestSettings request(kind == Kind::kUpload ? RequestType::kPut : RequestType::kGet,
                          "https://host/");
  if (kind == Kind::kUpload) request.headers.push_back({"Content-Length", "70000"});
  vector_t<std::uint8_t> body;
  const auto output = MakeObject<BufferIO>();
  output->Init(body);
  ProgressReporter progress(nullptr, {});
  const auto transport =
      CreateHttp2Transport({nullptr,
                            {},
                            request.url,
                            request,
                            CreateIioOutputStream(output.get(), nullptr).streambuf(),
                            progress,
                            io},
                           router);

  co_await transport->WriteRequestHttpHeaders();
  if (kind == Kind::kUpload) co_await transport->WriteHttpRequestBody(upload, true);
  co_await transport->ReadReaponseHttpHeaders();
  if (kind == Kind::kIgnored) co_return co_await transport->ReadAndIgnoreResponseBody();
  const HttpHeaders headers = transport->GetResponseHeaders();
  co_await transport->ReadResponseHttpBody();

  const std::uint16_t status = transport->GetStatusCode();
  if (status / 100 == 1) std::abort();
  if (status == 204 || status == 304 || HasHeader(headers, "content-encoding")) co_return;
  const auto length = text::ParseDecimal<std::uint64_t>(FindHeaderValue(headers, "content-length"));
  if (length && length.value != body.size()) std::abort();
}

Task<> Play(std::shared_ptr<IIoContextProvider> io, tcp::acceptor& listener, std::string frames,
            std::uint32_t read_size) {
  const auto socket = std::make_shared<TcpSocket>(nullptr, io);
  const CancellationToken never;
  co_await socket->AsyncConnect(network_services::FromAsioEndpoint(listener.local_endpoint()),
                                never);
  tcp::socket server = listener.accept();
  server.set_option(tcp::socket::linger(true, 0));  // or the ports would run out

  const auto router = std::make_shared<Http2Router>(nullptr, io, "host", 443, read_size);
  router->SetConnection(socket);
  const Task<> requests[] = {Ask(io, router, Kind::kDownload), Ask(io, router, Kind::kIgnored),
                             Ask(io, router, Kind::kUpload)};
  co_await server.async_wait(tcp::socket::wait_read, kAwait);
  boost::asio::write(server, boost::asio::buffer(frames));
  server.shutdown(tcp::socket::shutdown_send);

  for (const Task<>& request : requests) co_await CatchFailure(request);
  co_await router->CloseHttp2Session();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0 || size > 8192) return 0;  // all of it must fit into the socket
  // Neither ends: the process does.
  static const auto& io =
      *new std::shared_ptr(std::make_shared<IoContextThreadPool>(nullptr, u"fuzz"));
  static auto& listener =
      *new tcp::acceptor(io->GetIoContext(), {boost::asio::ip::address_v4::loopback(), 0});

  const std::string frames = MakeFrames({reinterpret_cast<const char*>(data) + 1, size - 1});
  GetResult(RunOn(*io, [&] { return Play(io, listener, frames, data[0]); }));
  return 0;
}
