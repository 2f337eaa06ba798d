// HttpRequestImpl: sending over the connection that it has, and reading what comes back.
#include "network_services/asio_client/client/http_request_impl.h"
#include "network_services/asio_client/http2/http2_transport.h"
#include "network_services/http/headers.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;

Step<> HttpRequestImpl::SendRequest() {
  const bool to_proxy = proxies_.InUse() && !target_.is_https();
  co_await authorization_.Prepare();
  if (to_proxy) co_await proxies_.Prepare();
  PauseConnectTimeout();
  if (!upload_.Rewind()) ThrowCheckResultFailedWithMessage(eMediaError, "Cant send the body again");

  RequestSettings request = request_;
  body_withheld_ = may_withhold_body_ && upload_.length() != 0 &&
                   (authorization_.ExpectsChallenge() || (to_proxy && proxies_.ExpectsChallenge()));
  if (body_withheld_) {
    request.body.input = {};
    http::RemoveHeaders(request.headers, "Content-Length");
    http::RemoveHeaders(request.headers, "Expect");
    request.headers.push_back({"Content-Length", "0"});
  }
  authorization_.AddHeader(request.headers);
  if (to_proxy) proxies_.AddHeaders(request.headers);

  CreateTransport(request, to_proxy ? Http1Route::kProxy : Http1Route::kServer);
  progress_.Reset();
  progress_.SetUploadSize(upload_.length());
  timings_.OnStart(http::RequestPhase::kTransfer);
  co_await SendRequestAndReadHeaders();
}

Step<> HttpRequestImpl::SendConnectRequest() {
  co_await proxies_.Prepare();
  RequestSettings request(RequestType::kGet, target_.url());
  proxies_.AddHeaders(request.headers);
  CreateTransport(request, Http1Route::kTunnel);
  co_await SendRequestAndReadHeaders();
}

void HttpRequestImpl::CreateTransport(const RequestSettings& request, Http1Route route) {
  const TransportSettings settings{
      .tracer = tracer_,
      .token = stop_,
      .url = target_.url(),
      .request = request,
      .output = output_,
      .progress = progress_,
      .io = client_->io,
      .chunkSize = client_->settings.internalReceiveBufferSize.value_or(0),
      .traceProtected = client_->trace_protected};
  transport_ = connection_ ? CreateHttp1Transport(settings, connection_, route)
                           : CreateHttp2Transport(settings, http2_.router());
}

Step<> HttpRequestImpl::SendRequestAndReadHeaders() {
  Trace(tracer_, kTraceInfo) << "SendRequestAndReadHeaders";
  const std::optional<Timeout> limit = Limit(request_.requestTimeout);
  co_await transport_->WriteRequestHttpHeaders();

  if (transport_->IsExpect100Continue()) {
    Trace(tracer_, kTraceInfo) << "Expect 100 Continue is set";
    const bool wanted = co_await transport_->WaitForContinue();
    Trace(tracer_, kTraceInfo) << "Got http response status (waited for 100continue) "
                               << transport_->GetStatusCode();
    if (!wanted) co_return;
    Trace(tracer_, kTraceInfo) << "AsyncWriteHttpRequestBody (after 100-continue)";
    co_await upload_.Write(*transport_, progress_);
    Trace(tracer_, kTraceInfo) << "AsyncReadHttpHeaders (after 100-continue)";
  } else {
    co_await upload_.Write(*transport_, progress_);
  }
  co_await transport_->ReadReaponseHttpHeaders();
}

Step<bool> HttpRequestImpl::NeedsAnotherLeg() {
  const std::uint16_t status = transport_->GetStatusCode();
  if (status == 401) {
    if (!authorization_.TakeChallenge(transport_->GetResponseHeaders())) co_return false;
  } else {
    // Without a challenge, this is the answer to a request that the caller has not made.
    if (!body_withheld_ || !GetRedirectLocation().empty()) co_return false;
    may_withhold_body_ = false;
  }
  co_await IgnoreResponseBody();
  co_return true;
}

Step<> HttpRequestImpl::IgnoreResponseBody() {
  const std::optional<Timeout> limit = Limit(request_.requestTimeout);
  co_await transport_->ReadAndIgnoreResponseBody();
}

// Raises nothing.
Step<> HttpRequestImpl::StopTransport() {
  if (!transport_) co_return;
  if (timings_.IsRunning(http::RequestPhase::kTransfer)) {
    timings_.OnStop(http::RequestPhase::kTransfer);
  }
  const std::exception_ptr failure = co_await CatchFailure(transport_->StopTransport());
  if (failure) Trace(tracer_, kTraceError) << failure;
  transport_.reset();
}

bool HttpRequestImpl::CanReuseConnection() const {
  const string_view_t header = FindHeaderValue(transport_->GetResponseHeaders(), "Connection");
  return transport_->CanReuseConnection() && !text::EqualsIgnoreCaseAscii(header, "close");
}

std::optional<Timeout> HttpRequestImpl::Limit(std::optional<std::uint64_t> milliseconds) const {
  if (!milliseconds) return std::nullopt;
  return std::optional<Timeout>(std::in_place, *client_->io, tracer_, source_, *milliseconds);
}

}  // namespace network_casablanca
