// The module's own HTTP client: HTTP/1.1 and HTTP/2, directly or through proxies, on one I/O
// thread.
//
//   const auto client = CreateHttpClient(locator, io, settings);
//
//   RequestSettings request(RequestType::kGet, "https://example.com/file");
//   request.body.output = CreateIioOutputStream(file, io->GetScheduler());
//   const HttpResponse response = co_await client->AddRequest(std::move(request), stop);
//   co_await response->bodyDone;
//
// It needs a tracer. Where the host has them it uses IDnsResolver, the proxy settings provider,
// ISslSessionCache, IMemoryCryptor, ITrustedTimeProvider, IHttpsErrorSink, IHttpQualityStatSender
// and the trust service; to check revocation it needs IAsyncCertificatesRevocationChecker.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include <oxu/runtime/services.h>

#include "network_services/asio_client/client/http_client_settings.h"
#include "network_services/asio_client/request/response_message.h"
#include "oxu/runtime/sync/pending_requests.h"

namespace network_casablanca {

class Http2SessionCache;
class HttpRequestImpl;
class TcpConnectionPool;
struct ClientServices;

// The idle connections, the HTTP/2 sessions and the running requests of one client, or of several:
// a connection serves only those that would have trusted its server too.
class ClientConnections {
 public:
  ClientConnections(oxu::TracerRef tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                    ConnectionPoolSettings settings,
                    std::optional<std::uint32_t> receive_buffer_size = {});
  // Calls CancelAndWait.
  ~ClientConnections();

  // Returns when the requests that run now have ended. Will deadlock on the I/O thread.
  void CancelAndWait();

  TcpConnectionPool& pool() const { return *pool_; }
  Http2SessionCache& http2_sessions() const { return *http2_sessions_; }
  oxu::PendingRequests<std::shared_ptr<HttpRequestImpl>>& requests() { return requests_; }

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<TcpConnectionPool> pool_;
  const std::unique_ptr<Http2SessionCache> http2_sessions_;
  oxu::PendingRequests<std::shared_ptr<HttpRequestImpl>> requests_;
};

// A client on connections that outlive it. It may end anywhere, and its requests run on.
class HttpClientBase {
 public:
  // Raises for settings that can't be used, and when a service that they need is missing.
  HttpClientBase(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                 std::shared_ptr<oxu::IIoContextProvider> io, const HttpClientSettings& settings,
                 ClientConnections& connections);

  // From any thread. The task gives the answer, whatever its status, or fails with a
  // ResultCodeException: eCancelled after the token's stop, eTimeout after a limit or the client's
  // end. The tracer, if any, takes the client's place.
  oxu::Task<HttpResponse> AddRequest(RequestSettings request, const oxu::CancellationToken& token,
                                     oxu::ITracer* tracer = nullptr) const;

 private:
  const std::shared_ptr<ClientServices> services_;
};

// A client with connections of its own.
class HttpClient {
 public:
  // Raises what HttpClientBase raises.
  HttpClient(oxu::IServiceLocator* locator, std::shared_ptr<oxu::IIoContextProvider> io,
             const HttpClientSettings& settings);
  // Ends its requests and waits for them, so it will deadlock on the I/O thread: it belongs into a
  // ThreadOwner, or comes from CreateHttpClient.
  ~HttpClient();

  // See HttpClientBase.
  oxu::Task<HttpResponse> AddRequest(RequestSettings request, const oxu::CancellationToken& token,
                                     oxu::ITracer* tracer = nullptr) const {
    return base_.AddRequest(std::move(request), token, tracer);
  }

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  ClientConnections connections_;
  const HttpClientBase base_;
};

// The last reference may go on any thread.
std::shared_ptr<HttpClient> CreateHttpClient(oxu::IServiceLocator* locator,
                                             std::shared_ptr<oxu::IIoContextProvider> io,
                                             const HttpClientSettings& settings);

}  // namespace network_casablanca
