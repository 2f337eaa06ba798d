/*
 * Starts requests and sees to their end. HttpClientBase holds the shared services and makes an
 * HttpRequestImpl of each call, which enters itself into the running requests of
 * ClientConnections. HttpClient joins such a base with connections of its own. Ending goes through
 * CancelAndWait, which drains the running requests, so that the connections outlast those that use
 * them.
 */
#include "network_services/asio_client/client/http_client.h"

#include <oxu/runtime/get_interface.h>

#include "network_services/asio_client/client/http_request_impl.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_casablanca {

using namespace oxu;

// Idle connections and HTTP/2 sessions go by the same stale timeout. A missing buffer size is
// passed on as 0, which also means the default.
ClientConnections::ClientConnections(TracerRef tracer, std::shared_ptr<IIoContextProvider> io,
                                     ConnectionPoolSettings settings,
                                     std::optional<std::uint32_t> receive_buffer_size)
    : tracer_(tracer.get()),
      pool_(std::make_shared<TcpConnectionPool>(tracer, io, settings.m_connectionStaleTimeout)),
      http2_sessions_(std::make_unique<Http2SessionCache>(
          tracer, io, receive_buffer_size.value_or(0), settings.m_connectionStaleTimeout)) {}

ClientConnections::~ClientConnections() { CancelAndWait(); }

void ClientConnections::CancelAndWait() {
  requests_.Drain(tracer_.get(), [](const auto& request) { request->CancelAndWait(); });
}

HttpClientBase::HttpClientBase(IServiceLocator* locator, TracerRef tracer,
                               std::shared_ptr<IIoContextProvider> io,
                               const HttpClientSettings& settings, ClientConnections& connections)
    : services_(std::make_shared<ClientServices>(locator, tracer, std::move(io), settings,
                                                 connections)) {}

Task<HttpResponse> HttpClientBase::AddRequest(RequestSettings settings,
                                              const CancellationToken& token,
                                              ITracer* tracer) const {
  if (token.IsStopRequested()) return FailedTask<HttpResponse>(eCancelled);
  // The request's constructor raises for a bad URL or header. Caught here, that reaches the caller
  // through the task, like failures that come later.
  try {
    const auto request =
        std::make_shared<HttpRequestImpl>(services_, std::move(settings), token, tracer);
    Trace(services_->tracer, kTraceInfo)
        << "Http client " << this << " added new HttpRequestImpl " << request.get();
    // The local reference may go on return, because the running coroutine holds one of its own.
    return request->Start();
  } catch (...) {
    return FailedTask<HttpResponse>(TraceCurrentException(services_->tracer, nullptr));
  }
}

// The members build on each other in the order of the header. That is why io is copied for
// connections_ and moved only for base_, which comes last.
HttpClient::HttpClient(IServiceLocator* locator, std::shared_ptr<IIoContextProvider> io,
                       const HttpClientSettings& settings)
    : tracer_(MakePrefixTracer("httpcli ppl", GetInterfaceOrThrow<ITracer>(locator))),
      connections_(tracer_, io, settings.connectionPoolSettings,
                   settings.internalReceiveBufferSize),
      base_(locator, tracer_, std::move(io), settings, connections_) {
  Trace(tracer_, kTraceInfo) << "Http client " << this;
}

HttpClient::~HttpClient() {
  Trace(tracer_, kTraceInfo) << "~Http client { " << this;
  // Done while all members still exist. Left to the destructor of connections_, it would come
  // after base_ is gone.
  connections_.CancelAndWait();
  Trace(tracer_, kTraceInfo) << "~Http client } " << this;
}

std::shared_ptr<HttpClient> CreateHttpClient(IServiceLocator* locator,
                                             std::shared_ptr<IIoContextProvider> io,
                                             const HttpClientSettings& settings) {
  return MakeThreadOwner<HttpClient>(locator, std::move(io), settings);
}

}  // namespace network_casablanca
