/*
 * Carries one request from its settings to the end of its body. Start enters it into the running
 * requests and launches Work, which moves to the I/O thread and awaits Run: exchanges and
 * redirects, then the delivery of the head, then the body. The caller hears through two tasks,
 * response_ for the head and body_done_ for the end. What Run raises is caught in Work, made into
 * a result code and reported, and passed on after the transport and the connection have been let
 * go.
 */
#include "network_services/asio_client/client/http_request_impl.h"

#include <algorithm>
#include <string>

#include <cpprest/producerconsumerstream.h>

#include <oxu/runtime/text/parse_decimal.h>

#include "network_services/asio_client/http2/nghttp_error.h"
#include "network_services/http/error_statistics.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/printers.h"
#include "network_services/http/redirects.h"
#include "network_services/http/result_codes.h"
#include "network_services/socket/boost_error.h"
#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services;
using http::MaskedUrl;
using http::RequestPhase;
using network::RequestTarget;

namespace {

// The block size of the in-memory body: 0x4000 is 16384 bytes.
constexpr std::size_t kMemoryBodyBlock = 0x4000;

ObjectPtr<ITracer> MakeRequestTracer(ITracer* client, const void* request) {
  // The low 16 bits of the address mark the request's trace lines: 0x7f3a1c20 gives 0x1c20. Two
  // requests may share a mark.
  const auto address = reinterpret_cast<std::uintptr_t>(request);
  return MakePrefixTracer(MakeObjectTracePrefix("", address & 0xFFFF), client);
}

// Before anything is done with it: its host also goes to resolvers and proxies.
void CheckTarget(const RequestTarget& target) {
  const string_view_t port = network::ParseUrl(target.url()).port;
  // An empty port passes. 65535 still fits, but 65536 gives eInvalidUrl.
  if (!port.empty() && !text::ParseDecimal<std::uint16_t>(port)) {
    ThrowCheckResultFailed(eInvalidUrl);
  }
  // Spaces, control characters and DEL are refused, as a line break in the URL would split the
  // request head. The parameter must be unsigned: as a signed char, a byte from 0x80 up would be
  // negative and so count as below a space.
  const auto is_plain = [](string_view_t text) {
    return std::ranges::none_of(text, [](unsigned char ch) { return ch <= ' ' || ch == 0x7F; });
  };
  if (target.scheme() == RequestTarget::Scheme::kNone || target.host().empty() ||
      target.bracketed_name()) {
    ThrowCheckResultFailed(eInvalidArgument);
  }
  if (!is_plain(target.url())) ThrowCheckResultFailed(eInvalidUrl);
}

void FillLibraryError(http::HttpErrorInfo& info, std::exception_ptr failure) {
  try {
    // An exception_ptr can't be inspected, so it is thrown again to find its type. A null one
    // leaves info as it was.
    if (failure) std::rethrow_exception(failure);
  } catch (const NgHttpErrorCodeException& error) {
    info.underlyingLibraryErrorCode = static_cast<std::uint32_t>(error.error_code());
    info.underlyingLibraryErrorType = http::kLibraryNghttp2;
  } catch (const BoostErrorCodeException& error) {
    // TLS failures come as Boost errors too, and the category decides which field gets the number.
    if (IsSslCategoryError(error)) {
      info.sslErrorCode = static_cast<std::uint32_t>(error.error_code().value());
    } else {
      info.underlyingLibraryErrorCode = SocketErrorNumber(error.error_code());
      info.underlyingLibraryErrorType = http::kLibrarySocket;
    }
  } catch (...) {
    // Of no library: the result code says all.
  }
}

}  // namespace

// Limits and CancelAndWait stop source_, which also follows the caller's token. caller_ keeps that
// token apart, so that ToResult can tell whose stop it was. The parameter request is moved from
// early on, so the other members read request_.
HttpRequestImpl::HttpRequestImpl(std::shared_ptr<ClientServices> client, RequestSettings request,
                                 const CancellationToken& token, ITracer* tracer)
    : client_(std::move(client)),
      tracer_(tracer ? ObjectPtr(tracer) : MakeRequestTracer(client_->tracer.get(), this)),
      caller_(token),
      source_(token),
      timings_(tracer_.get()),
      request_(std::move(request)),
      target_(request_.url),
      authorization_(*client_, tracer_.get(), request_, target_.host()),
      connection_(*client_, tracer_.get(), request_, target_, timings_, source_, caller_),
      upload_(*client_, tracer_.get(), request_),
      progress_(tracer_, request_.httpProgressInfo),
      response_(*client_->io),
      body_done_(*client_->io) {
  if (!HasHeader(request_.headers, "User-Agent")) {
    string_t agent("QvHttpClientPpl/");
    agent += http::GetModuleVersionString();
    request_.headers.push_back({"User-Agent", std::move(agent)});
  }
  Trace(tracer_, kTraceInfo) << "HttpRequestImpl Parameters: " << request_;
  Trace(tracer_, kTraceInfo) << "HttpRequestImpl     Config: " << client_->settings;
  // A raise here leaves nothing to undo, because Start has not yet entered the request into the
  // running ones.
  CheckTarget(target_);
  http::CheckHeaders(request_.headers);
  if (request_.m_endpoint) ApplyEndpoint();
  // Without a body, a Content-Length from the caller would announce bytes that never come.
  if (!request_.body.input.is_valid()) {
    http::RemoveHeaders(request_.headers, http::kContentLength);
  } else if (HasHeader(request_.headers, http::kContentLength) || request_.body.GetSize()) {
    request_.body.size = upload_.length();
  }

  // Without a stream from the caller the body passes through memory: Deliver hands out the reading
  // end, and Work closes the writing end.
  if (request_.body.output.is_valid()) {
    output_ = request_.body.output.streambuf();
  } else {
    output_ = concurrency::streams::producer_consumer_buffer<std::uint8_t>(kMemoryBodyBlock);
  }
}

HttpRequestImpl::~HttpRequestImpl() {
  Trace(tracer_, kTraceInfo) << "~HttpRequestImpl '" << MaskedUrl{request_.url} << "'";
}

// automatic_sni_ and automatic_host_ record which values were filled in here and not by the
// caller, because a redirect may take back only those.
void HttpRequestImpl::ApplyEndpoint() {
  target_.RewriteToEndpoint(*request_.m_endpoint);
  Trace(tracer_, kTraceInfo) << "url was rebuild to '" << MaskedUrl{target_.url()} << "'";
  automatic_sni_ = request_.customSni.empty();
  if (automatic_sni_) {
    request_.customSni = target_.host_name();
    Trace(tracer_, kTraceInfo) << "sni was set to '" << request_.customSni << "'";
  }
  automatic_host_ = !HasHeader(request_.headers, "Host");
  if (automatic_host_) {
    // The port is written even if it is the scheme's default: example.com and 443 give
    // example.com:443.
    string_t host = target_.host_name();
    host.append(":").append(std::to_string(target_.port()));
    request_.headers.push_back({"Host", std::move(host)});
  }
}

Task<HttpResponse> HttpRequestImpl::Start() {
  const auto self = shared_from_this();
  auto& pending = client_->connections.requests();
  // Added before Work starts, since Work takes the entry out again and may be done before this
  // method returns. If Work can't even start, withdraw removes it.
  pending.Add(self);
  ScopeGuard withdraw([&] { pending.Remove(self); });
  Work();
  withdraw.Dismiss();
  return response_.GetTask();
}

void HttpRequestImpl::CancelAndWait() {
  Trace(tracer_, kTraceInfo) << "Cancel from http_client";
  source_.RequestStop();
  Trace(tracer_, kTraceInfo) << "~Cancel from http_client";
  // Work sets finished_ on the I/O thread after all its other steps, so a wait on that thread
  // would never end.
  finished_.Wait(platform::kForever);
}

Step<> HttpRequestImpl::Run() {
  for (bool redirected = true; redirected;) {
    co_await Exchange();
    redirected = co_await FollowRedirect();
  }
  Deliver();
  co_await ReadBody();
}

string_view_t HttpRequestImpl::GetRedirectLocation() const {
  return http::GetFollowedLocation(transport_->GetStatusCode(), transport_->GetResponseHeaders());
}

Step<bool> HttpRequestImpl::FollowRedirect() {
  // A copy, since the view owns nothing and the transport behind it is stopped further down.
  const string_t location(GetRedirectLocation());
  if (location.empty()) co_return false;
  Trace(tracer_, kTraceInfo) << "Got redirect response " << redirects_ << " / "
                             << request_.maxRedirectsCount << " to '" << MaskedUrl{location} << "'";
  // With a maximum of 2, the third redirect raises eTooManyRedirects. A maximum of 0 means not to
  // follow: the redirect response itself is delivered, with its target in redirectUrl.
  if (redirects_ >= request_.maxRedirectsCount) {
    Trace(tracer_, kTraceError) << "Max redirect count limit " << redirects_;
    if (request_.maxRedirectsCount != 0) ThrowCheckResultFailed(eTooManyRedirects);
    unfollowed_location_ = location;
    co_return false;
  }

  // Under HTTP/1.1 a connection can't carry another exchange until the body of the last answer is
  // read, so OnAnswered comes after this.
  co_await IgnoreResponseBody();
  if (!authorization_.BindsConnection()) connection_.OnAnswered(*transport_);
  const RequestTarget former = target_;
  target_.ApplyLocation(location);
  // A name that ApplyEndpoint filled in fits only the host it was taken from. One that the caller
  // set stays through redirects.
  if (automatic_sni_ && target_.host_name() != request_.customSni) {
    automatic_sni_ = false;
    request_.customSni.clear();
    connection_.tls().ClearCustomSni();
    Trace(tracer_, kTraceInfo) << "custom sni was cleared for redirect request to different url";
  }
  ++redirects_;
  Trace(tracer_, kTraceInfo) << "Redirected to " << MaskedUrl{target_.url()};
  if (!http::IsRedirectAllowed(target_.is_https(), client_->settings.supportedRedirectProtocols)) {
    ThrowCheckResultFailed(eUnsupportedProtocol);
  }
  // This URL came from a server, so it has to pass the same check as the caller's before the next
  // exchange uses it.
  CheckTarget(target_);

  if (!target_.HasSameOrigin(former)) ForgetOrigin();
  authorization_.Restart();
  may_withhold_body_ = may_send_head_ = true;
  // The transport ends before the connection is released, in the same order as at the end of Work.
  co_await StopTransport();
  connection_.Release();
  co_return true;
}

// What was meant for one server is not for another.
void HttpRequestImpl::ForgetOrigin() {
  authorization_.Forget();
  // They are gone for the rest of the request: a later redirect back to the first server does not
  // restore them.
  for (const char* name : {"Authorization", "Cookie", "qv-zev"}) {
    http::RemoveHeaders(request_.headers, name);
  }
  // A Host header of the caller's own is kept, even for another server.
  if (automatic_host_) http::RemoveHeaders(request_.headers, "Host");
}

void HttpRequestImpl::Deliver() {
  const auto response = std::make_shared<HttpResponseMessage>();
  response->statusCode = transport_->GetStatusCode();
  response->headers = transport_->GetResponseHeaders();
  // Through a proxy the remote endpoint is the proxy's, so the field is left unset.
  if (!connection_.proxies().InUse()) response->serverEndpoint = transport_->GetRemoteEndpoint();
  response->redirectUrl = unfollowed_location_;
  response->effectiveUrl = target_.url();
  if (!request_.body.output.is_valid()) response->body = output_.create_istream();
  response->bodyDone = body_done_.GetTask();

  // This comes before the response is given out, so that a request the caller then starts already
  // finds the cached fallback.
  connection_.resolution().OnResponse();
  Trace(tracer_, kTraceInfo) << "give response to client";
  response_.Set(response);
}

Step<> HttpRequestImpl::ReadBody() {
  co_await BesideUpload(transport_->ReadResponseHttpBody());
  co_await FinishUpload();
  Trace(tracer_, kTraceDebug) << "ReadResponseHttpBody end";
  Trace(tracer_, kTraceInfo) << "Close outStram. Connection header "
                             << FindHeaderValue(transport_->GetResponseHeaders(), "Connection");
  // The connection is busy until both the answer and the upload have ended, so it is handed on
  // only now, and not at all if the authorization binds it.
  if (!authorization_.BindsConnection()) connection_.OnAnswered(*transport_);
}

result_t HttpRequestImpl::ToResult(std::exception_ptr failure) const {
  if (!failure) return sOk;
  Trace(tracer_, kTraceError) << failure;
  const result_t result = ResultOf(failure);
  // A stop that did not come from the caller, whether by a limit or by the client's end, turns
  // eCancelled into eTimeout.
  if (result != eCancelled || !IsTimedOut(source_, caller_)) return result;
  Trace(tracer_, kTraceInfo) << "cancelled due timeout";
  return eTimeout;
}

http::HttpErrorInfo HttpRequestImpl::MakeErrorInfo(result_t result,
                                                   std::exception_ptr failure) const {
  // Stays empty when there are proxies, whose address would otherwise pass for the server's.
  ip_endpoint_t server;
  if (connection_.proxies().empty()) {
    server = transport_ ? transport_->GetRemoteEndpoint() : connection_.GetRemoteEndpoint();
  }
  // A failure may come before there is a transport. The status is then the one that the proxy gave
  // for the tunnel.
  const std::uint16_t status =
      transport_ ? transport_->GetStatusCode() : connection_.tunnel_status();
  http::HttpErrorInfo info =
      http::MakeErrorInfo({.stack = http::kHttpStackOwn,
                           .type = request_.method,
                           .server = server,
                           .url = target_.url(),
                           .https = target_.is_https(),
                           .http2 = transport_ && transport_->IsHttp2(),
                           .tls = client_->settings.tlsConfig,
                           .proxy_auth = http::ProxyAuthValue(connection_.proxies().current()),
                           .result = result,
                           .status = status,
                           .timings = timings_});
  FillLibraryError(info, failure);
  return info;
}

void HttpRequestImpl::Report(result_t result, std::exception_ptr failure) {
  // The info is put together only if the trace takes this line.
  if (Trace line(tracer_, kTraceInfo); TraceStream* stream = line.stream()) {
    *stream << "HttpErrorInfo: " << MakeErrorInfo(result, failure);
  }
  if (!client_->HasFlag(http::kNeedToReportHttpsErrors)) {
    Trace(tracer_, kTraceInfo) << "ReportHttpsErrors is not set";
    return;
  }
  connection_.tls().ReportErrors(result);
  if (client_->HasFlag(http::kStatisticsClient)) {
    Trace(tracer_, kTraceInfo) << "HttpErrorInfo is disabled";
    return;
  }
  // After a success transport_ is set. After a failure it may be null, and the test of the result
  // keeps it from being read.
  if (Succeeded(result) && !http::IsReportedHttpStatus(transport_->GetStatusCode())) return;

  ObjectPtr<http::IHttpQualityStatSender> sender;
  if (Failed(GetInterface(client_->locator.get(), sender))) {
    Trace(tracer_, kTraceWarning) << "HttpErrorInfo: wasnt sent: no IHttpQualityStatSender iface";
    return;
  }
  sender->SendHttpErrorInfoStat(MakeErrorInfo(result, failure));
}

// It tells the end of the request, so it has all its memory before that begins.
Task<> HttpRequestImpl::Work() {
  // Declared before the guard and so destroyed after it: the guard still uses members once the
  // list has dropped its reference.
  const auto self = shared_from_this();
  const ScopeGuard finish([this] {
    client_->connections.requests().Remove(shared_from_this());
    Trace(tracer_, kTraceInfo) << " all done }";
    finished_.Set();
  });
  co_await ResumeOn(*client_->io);
  std::exception_ptr failure;
  try {
    co_await Run();
  } catch (...) {
    // The failure is kept for later because the cleanup has to co_await, which a handler can't do.
    failure = std::current_exception();
  }
  const result_t result = ToResult(failure);
  // The result is settled by now, and a limit that ran out during the cleanup would only disturb
  // it.
  connection_.limit().Pause();
  if (timings_.IsRunning(RequestPhase::kTransfer)) timings_.OnStop(RequestPhase::kTransfer);
  Trace(tracer_, kTraceInfo) << " all done { " << http::HttpsResultCodeWithText(result);

  // Reporting and OnSuccess read the transport, so they come before it is stopped. Each has its
  // own Guarded, for an exception here would skip the cleanup and leave the caller without an
  // answer.
  Guarded(tracer_, nullptr, [&] { Report(result, failure); });
  Guarded(tracer_, nullptr, [&] {
    if (Failed(result)) {
      connection_.OnFailure(result);
    } else {
      connection_.OnSuccess(transport_->GetStatusCode());
    }
  });
  // Lack of memory does not end the loop: stopping is tried again, after another turn of the I/O
  // thread, until transport_ is null.
  while (transport_) {
    try {
      co_await StopTransport();
    } catch (const std::bad_alloc&) {
    }
    if (transport_) co_await ResumeOn(*client_->io);  // others may free some memory
  }
  Guarded(tracer_, nullptr, [&] { connection_.Release(); });

  // The caller hears of the end last: its streams are then its own again, and its next request
  // finds this one's connection.
  const auto error =
      Failed(result) ? std::make_exception_ptr(ResultCodeException(result)) : nullptr;
  // With an error the reader of the in-memory body gets an exception and not a plain end, so a
  // body that was cut off can't pass for a whole one. The caller's own stream is not closed here.
  if (!request_.body.output.is_valid()) output_.close(std::ios::out, error);
  output_ = {};
  request_.body = {};
  upload_.Release();
  // A failure before Deliver reaches the caller through response_, a later one through body_done_,
  // and both are failed without asking which it was. After a success response_ was already set by
  // Deliver.
  if (error) {
    response_.Fail(error);
    body_done_.Fail(error);
  } else {
    body_done_.Set();
  }
}

}  // namespace network_casablanca
