// HttpRequestImpl: sending the request, as often as it takes, until there is an answer to it.
#include "network_services/asio_client/client/http_request_impl.h"
#include "network_services/asio_client/http2/nghttp_error.h"
#include "network_services/http/headers.h"
#include "network_services/tls/ssl_error_exception.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;

namespace {

// For how long a server may leave the rest of a body lying once it has answered.
constexpr std::uint64_t kMostUnreadMilliseconds = 5000;

// Whether it was the connection that failed, and not the caller's body or a limit. None was there
// where nobody listens, and what OpenSSL finds wrong in a handshake would be so again.
bool IsOfConnection(const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const network_services::SslErrorException& error) {
    return !IsSslCategoryError(error);
  } catch (const network_services::BoostErrorCodeException& error) {
    return error.GetResultCode() != network_services::eCouldntConnect;
  } catch (const network_services::NgHttpErrorCodeException&) {
    return true;
  } catch (...) {
    return false;
  }
}

}  // namespace

Step<> HttpRequestImpl::Exchange() {
  co_await connection_.Begin();
  for (bool again = true; again;) {
    const bool challenged = connection_.proxies().HasChallenge() || authorization_.HasChallenge();
    const bool sent_body = !body_withheld_ && upload_.length() != 0;
    const bool keep = challenged && !sent_body && RequestConnection::CanReuse(*transport_);
    if (challenged && sent_body) BeginLogOnAgain();
    co_await StopTransport();
    try {
      co_await connection_.Open(keep);
      co_await SendRequest();
      again = co_await NeedsAnotherAttempt();
    } catch (...) {
      if (!MayRepeat(std::current_exception())) throw;
      TraceCurrentException(tracer_, "repeat the request ");
    }
  }
}

// A proxy may ask for this method and not for HEAD. Who has refused a body may never read the rest
// of it, so that connection is lost, and another one needs a challenge of its own.
void HttpRequestImpl::BeginLogOnAgain() {
  if (!std::exchange(may_send_head_, false)) return;
  may_withhold_body_ = true;
  connection_.proxies().ResetAuthentication();
  authorization_.Restart();
}

// Once the peer has begun to answer, it has acted on the request.
bool HttpRequestImpl::MayRepeat(const std::exception_ptr& failure) {
  if (timings_.IsRunning(http::RequestPhase::kTransfer)) {
    timings_.OnStop(http::RequestPhase::kTransfer);
  }
  if (!IsOfConnection(failure) || (transport_ && transport_->HasResponseBegun())) return false;
  if (stop_.IsStopRequested()) {
    Trace(tracer_, kTraceInfo) << "processing dead connection: request was cancelled";
    ThrowCheckResultFailed(eCancelled);
  }
  if (!upload_.Rewind() || !connection_.ReplaceDeadConnection(transport_.get())) return false;
  authorization_.Restart();
  return true;
}

Step<> HttpRequestImpl::SendRequest() {
  const bool to_proxy = connection_.IsToProxy();
  ProxyChain& proxies = connection_.proxies();
  co_await authorization_.Prepare();
  if (to_proxy) co_await proxies.Prepare();
  connection_.limit().Pause();
  if (!upload_.Rewind()) ThrowCheckResultFailedWithMessage(eMediaError, "Cant send the body again");

  RequestSettings request = request_;
  const bool is_answer = authorization_.HasChallenge() || proxies.HasChallenge();
  body_withheld_ = may_withhold_body_ && upload_.length() != 0 &&
                   (authorization_.ExpectsChallenge() || (to_proxy && proxies.ExpectsChallenge()) ||
                    (!may_send_head_ && !is_answer));
  if (body_withheld_) {
    request.body = {};
    http::RemoveHeaders(request.headers, "Content-Length");
    http::RemoveHeaders(request.headers, "Expect");
    if (may_send_head_ && to_proxy && proxies.ExpectsChallenge()) {
      request.method = RequestType::kHead;  // which does no harm when the proxy passes it on
    } else {
      request.headers.push_back({"Content-Length", "0"});
    }
  }
  authorization_.AddHeader(request.headers);
  if (to_proxy) proxies.AddHeaders(request.headers);

  exchange_ = CancellationSource(stop_);
  upload_failure_ = nullptr;
  const TransportSettings settings{
      .tracer = tracer_,
      .token = exchange_.GetToken(),
      .url = target_.url(),
      .request = request,
      .output = output_,
      .progress = progress_,
      .io = client_->io,
      .chunkSize = client_->settings.internalReceiveBufferSize.value_or(0),
      .traceProtected = client_->trace_protected};
  transport_ = connection_.CreateTransport(settings);
  progress_.Reset();
  progress_.SetUploadSize(upload_.length());
  timings_.OnStart(http::RequestPhase::kTransfer);
  co_await SendRequestAndReadHeaders();
}

Step<> HttpRequestImpl::SendRequestAndReadHeaders() {
  Trace(tracer_, kTraceInfo) << "SendRequestAndReadHeaders";
  LimitStandstill(source_, request_.requestTimeout);
  const ScopeGuard unlimit([this] { standstill_.reset(); });
  co_await transport_->WriteRequestHttpHeaders();

  if (transport_->IsExpect100Continue()) {
    Trace(tracer_, kTraceInfo) << "Expect 100 Continue is set";
    const bool wanted = co_await transport_->WaitForContinue();
    Trace(tracer_, kTraceInfo) << "Got http response status (waited for 100continue) "
                               << transport_->GetStatusCode();
    if (!wanted) co_return;
    Trace(tracer_, kTraceInfo) << "AsyncWriteHttpRequestBody (after 100-continue)";
  }
  if (transport_->HasRequestContent()) {
    uploading_ = Upload();
  } else {
    Trace(tracer_, kTraceInfo) << "request doesnt have content";
  }
  co_await BesideUpload(transport_->ReadReaponseHttpHeaders());
}

// Its failure is raised by what reads the answer meanwhile. That a server takes no more of the body
// is none yet: it may have answered.
Task<> HttpRequestImpl::Upload() {
  try {
    co_await upload_.Write(*transport_, progress_, standstill_);
  } catch (...) {
    if (exchange_.IsStopRequested()) co_return;
    upload_failure_ = std::current_exception();
    if (!IsOfConnection(upload_failure_)) exchange_.RequestStop();
  }
}

Step<> HttpRequestImpl::BesideUpload(Step<> reading) {
  const std::exception_ptr failure = co_await CatchFailure(std::move(reading));
  if (!failure) co_return;
  const std::exception_ptr cause = upload_failure_ ? upload_failure_ : failure;
  co_await StopUpload();
  std::rethrow_exception(cause);
}

// After the whole answer. A server that has accepted the request may still read the rest of it; one
// that has stopped reading, or has turned the request down, is not waited for.
Step<> HttpRequestImpl::FinishUpload() {
  if (!uploading_) co_return;
  if (transport_->GetStatusCode() / 100 == 2) {
    LimitStandstill(exchange_, kMostUnreadMilliseconds);
    co_await *uploading_;
    uploading_.reset();
    standstill_.reset();
  } else {
    co_await StopUpload();
  }
  if (upload_failure_ && !IsOfConnection(upload_failure_)) std::rethrow_exception(upload_failure_);
}

Step<> HttpRequestImpl::StopUpload() {
  if (!uploading_) co_return;
  exchange_.RequestStop();
  co_await *uploading_;
  uploading_.reset();
}

Step<bool> HttpRequestImpl::NeedsAnotherAttempt() {
  if (connection_.IsToProxy()) {
    const std::uint16_t status = transport_->GetStatusCode();
    Trace(tracer_, kTraceInfo) << "Proxy replied " << status;
    if (status == 407) {
      co_await IgnoreResponseBody();
      connection_.limit().Resume();
      const bool again = co_await connection_.HandleProxyRefusal(*transport_);
      connection_.limit().Pause();
      co_return again;
    }
    connection_.proxies().OnAccepted();
  }
  co_return co_await NeedsAnotherLeg();
}

Step<bool> HttpRequestImpl::NeedsAnotherLeg() {
  const std::uint16_t status = transport_->GetStatusCode();
  if (status == 417 && transport_->IsExpect100Continue() &&
      !HasHeader(request_.headers, "Expect")) {
    request_.expectsContinue = false;
  } else if (status != 401 || !authorization_.TakeChallenge(transport_->GetResponseHeaders())) {
    // Without a challenge, this is the answer to a request that the caller has not made. But a
    // server that turns the log-on itself down need not see the body.
    if (!body_withheld_ || (status == 401 && authorization_.ExpectsChallenge())) co_return false;
    may_withhold_body_ = false;
    connection_.proxies().ResetAuthentication();
  }
  co_await IgnoreResponseBody();
  co_return true;
}

Step<> HttpRequestImpl::IgnoreResponseBody() {
  LimitStandstill(source_, request_.requestTimeout);
  const ScopeGuard unlimit([this] { standstill_.reset(); });
  const std::exception_ptr failure =
      co_await CatchFailure(BesideUpload(transport_->ReadAndIgnoreResponseBody()));
  // Who turns a request down may hang up with it. The header has said all that counts.
  if (failure && (stop_.IsStopRequested() || !IsOfConnection(failure))) {
    std::rethrow_exception(failure);
  }
  co_await FinishUpload();
}

// Raises only std::bad_alloc, and can be called again then.
Step<> HttpRequestImpl::StopTransport() {
  if (!transport_) co_return;
  co_await StopUpload();
  if (timings_.IsRunning(http::RequestPhase::kTransfer)) {
    timings_.OnStop(http::RequestPhase::kTransfer);
  }
  Guarded(tracer_, nullptr, [this] { transport_->StopTransport(); });
  transport_.reset();
}

void HttpRequestImpl::LimitStandstill(const CancellationSource& source,
                                      std::optional<std::uint64_t> milliseconds) {
  standstill_.reset();
  if (milliseconds) standstill_.emplace(*client_->io, tracer_, source, *milliseconds);
}

}  // namespace network_casablanca
