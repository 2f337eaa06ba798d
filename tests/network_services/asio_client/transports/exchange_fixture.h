// Drives transports over loopback as the client's pipeline does.
#pragma once

#include <memory>
#include <string>

#include <gtest/gtest.h>

#include "network_services/asio_client/connection/tcp_socket.h"
#include "network_services/asio_client/request/http_transport.h"
#include "network_services/asio_client/transport/transport_settings.h"
#include "openssl/module_ref.h"
#include "oxu/runtime/io/buffer_io.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "support/compress.h"
#include "support/servers/scripted_server.h"
#include "support/test_services.h"

namespace network_casablanca {

using namespace oxu;

// Takes at most `step` bytes in one write.
class Sink : public BufferIO {
 public:
  Sink() { Init(bytes_); }

  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    return BufferIO::Write(data, std::min(size, step), written);
  }
  std::string text() const { return {bytes_.begin(), bytes_.end()}; }

  std::uint32_t step = 1000;

 private:
  vector_t<std::uint8_t> bytes_;
};

// One request and what became of it.
struct Exchange {
  explicit Exchange(RequestType method = RequestType::kGet, string_view_t url = "http://host/")
      : request(method, url) {}

  void SetBody(std::string text) {
    upload = text;
    request.body.input =
        CreateIioInputStream(Object<MemoryIO>::New(std::move(text)).get(), nullptr);
  }

  RequestSettings request;
  std::string upload;
  std::size_t piece = 30'000;  // of it, written at a time
  bool ignore_body = false;
  CancellationSource cancel;
  const ObjectPtr<Sink> body = Object<Sink>::New();
  ProgressReporter progress{nullptr, {}};

  result_t result = eNotInitialized;
  std::uint16_t status = 0;
  std::string headers;  // "name=value;" for each
  bool reusable = false;
  bool untouched = false;
};

class ExchangeFixture : public testing::Test {
 protected:
  ~ExchangeFixture() override {
    io_.reset();
    WaitForTeardowns();
  }

  Step<std::shared_ptr<TcpSocket>> Connect(const ScriptedServer& server) {
    const auto socket = std::make_shared<TcpSocket>(services_.tracer, io_);
    const ip_endpoint_t endpoint(ParseIpAddressOrThrow(string_view_t("127.0.0.1")), server.port());
    const CancellationToken never;
    co_await socket->AsyncConnect(endpoint, never);
    co_return socket;
  }

  TransportSettings SettingsOf(Exchange& exchange) {
    return {services_.tracer,
            exchange.cancel.GetToken(),
            exchange.request.url,
            exchange.request,
            CreateIioOutputStream(exchange.body.get(), nullptr).streambuf(),
            exchange.progress,
            io_,
            chunk_size_};
  }

  static Task<> Run(ObjectPtr<IHttpTransport> transport, Exchange& exchange) {
    try {
      co_await transport->WriteRequestHttpHeaders();
      bool send = transport->HasRequestContent();
      if (send && transport->IsExpect100Continue()) send = co_await transport->WaitForContinue();
      std::span rest(reinterpret_cast<const std::uint8_t*>(exchange.upload.data()),
                     exchange.upload.size());
      while (send && !rest.empty()) {
        const auto piece = rest.first(std::min(rest.size(), exchange.piece));
        rest = rest.subspan(piece.size());
        co_await transport->WriteHttpRequestBody(piece, rest.empty());
      }
      co_await transport->ReadReaponseHttpHeaders();
      if (exchange.ignore_body) {
        co_await transport->ReadAndIgnoreResponseBody();
      } else {
        co_await transport->ReadResponseHttpBody();
      }
      exchange.result = sOk;
    } catch (...) {
      exchange.result = ResultOf(std::current_exception());
    }
    exchange.status = transport->GetStatusCode();
    for (const auto& [name, value] : transport->GetResponseHeaders()) {
      exchange.headers.append(name).append("=").append(value).append(";");
    }
    exchange.reusable = transport->CanReuseConnection();
    exchange.untouched = transport->IsUntouched();
    transport->StopTransport();
  }

  const oxu::CryptoSslModuleRef tls_;
  TestServices services_;
  std::shared_ptr<IoContextThreadPool> io_ =
      CreateIoContextThreadPool(services_.locator.get(), u"test");
  std::uint32_t chunk_size_ = 0;
};

}  // namespace network_casablanca
