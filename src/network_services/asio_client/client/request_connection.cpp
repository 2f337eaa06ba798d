// HttpRequestImpl: getting a connection over which the request can be sent.
#include "network_services/asio_client/client/http_request_impl.h"
#include "network_services/asio_client/connection/connection_context.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/printers.h"
#include "network_services/http/result_codes.h"
#include "network_services/socket/boost_error.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services;
using http::ConnectionEvent;
using http::MaskedUrl;
using http::RequestPhase;

namespace {

// Servers end their sessions after so many requests, and refuse those that came too late: the
// last of a long queue may hear that from many sessions.
constexpr int kMaxRefusals = 100;

// Measures a phase of the request while it lives.
class Phase {
 public:
  Phase(http::HttpRequestTimings& timings, RequestPhase phase) : timings_(timings), phase_(phase) {
    timings_.OnStart(phase_);
  }
  Phase(const Phase&) = delete;
  Phase& operator=(const Phase&) = delete;
  ~Phase() { timings_.OnStop(phase_); }

 private:
  http::HttpRequestTimings& timings_;
  const RequestPhase phase_;
};

string_view_t NameOf(ConnectionEvent event) {
  constexpr const char* kNames[] = {"Connecting", "Redirecting", "TlsHandshakeDone", "Connected"};
  const auto index = static_cast<std::size_t>(event);
  return index < std::size(kNames) ? kNames[index] : "Unknown";
}

}  // namespace

Step<> HttpRequestImpl::Exchange() {
  for (int refusals = 0;; ++refusals) {
    try {
      co_await ExchangeOverAnyConnection();
      co_return;
    } catch (...) {
      const bool refused = transport_ && transport_->WasRefused();
      if (refused && stop_.IsStopRequested()) ThrowCheckResultFailed(eCancelled);
      if (!refused || refusals == kMaxRefusals || !upload_.Rewind()) throw;
      TraceCurrentException(tracer_, "request was refused. repeat ");
    }
    co_await StopTransport();
    http2_ = {};
  }
}

Step<> HttpRequestImpl::ExchangeOverAnyConnection() {
  proxies_.Clear();
  joined_http2_session_ = false;
  if (client_->settings.httpVersion == http::kHttp2 && target_.is_https()) {
    joined_http2_session_ = co_await JoinHttp2Session();
  }
  if (joined_http2_session_) {
    co_await SendRequest();
  } else {
    co_await ExchangeOverOwnConnection();
  }
}

// False: the request needs a connection of its own, which becomes the session's if it holds one.
Step<bool> HttpRequestImpl::JoinHttp2Session() {
  std::optional<Timeout> limit;
  for (;;) {
    Trace(tracer_, kTraceInfo) << "Get http2 session from cache";
    http2_ = client_->connections.http2_sessions().GetHttp2Session(target_.port(), target_.host(),
                                                                   tls_.GetIdentity());
    if (!http2_) ThrowCheckFailedWithMessage("Cant get http2 router from cache");
    result_t status = http2_->status();
    Trace(tracer_, kTraceInfo) << "Got http2 router status "
                               << http::HttpsResultCodeWithText(status);
    if (status == sOk) {
      Trace(tracer_, kTraceInfo) << "Got working http2 session from cache";
      co_return true;
    }
    if (status == eNotSupported) {
      Trace(tracer_, kTraceInfo)
          << "Got http2 router status eNotSupported, try to use simple https";
      co_return false;
    }
    if (status != eNotInitialized) ThrowCheckResultFailed(status);
    if (!http2_.busy()) {
      Trace(tracer_, kTraceInfo) << "Got new http2 session";
      co_return false;
    }

    Trace(tracer_, kTraceInfo) << "Got new pending http2 session for router "
                               << http2_.router().get();
    if (!limit && request_.connectTimeout) {
      limit.emplace(*client_->io, tracer_, source_, *request_.connectTimeout);
    }
    try {
      const bool supported = co_await UntilStopped(http2_->ConnectFinished(), stop_);
      status = http2_->status();
      Trace(tracer_, kTraceInfo) << "Got http2 connection supported " << supported << " "
                                 << http::HttpsResultCodeWithText(status);
      if (!supported || status == sOk) co_return supported;
    } catch (...) {
      Trace(tracer_, kTraceInfo) << "Failed to get http2 connection";
      http2_ = {};
      throw;
    }
    // That another request gave up says nothing about the server.
    if (status != eCancelled && status != eTimeout) ThrowCheckResultFailed(status);
  }
}

Step<> HttpRequestImpl::ExchangeOverOwnConnection() {
  {
    const std::optional<Timeout> limit = Limit(request_.connectTimeout);
    co_await proxies_.Load();
  }
  connecting_ = Stopwatch();
  connect_time_left_ = request_.connectTimeout;

  bool use_pool = true;
  for (bool again = true; again;) {
    try {
      again = co_await Attempt(use_pool);
    } catch (const BoostErrorCodeException&) {
      if (!ReplaceDeadConnection()) throw;
      use_pool = false;
    }
  }
}

// The peer may have closed an idle connection long ago. Once it has begun to answer, though, it has
// acted on the request.
bool HttpRequestImpl::ReplaceDeadConnection() {
  if (timings_.IsRunning(RequestPhase::kTransfer)) timings_.OnStop(RequestPhase::kTransfer);
  if (stop_.IsStopRequested()) {
    Trace(tracer_, kTraceInfo) << "processing dead connection: request was cancelled";
    return false;
  }
  if (!connection_ || !connection_->IsReusedFromPool()) return false;
  if (!transport_ || transport_->HasResponseBegun() || !upload_.Rewind()) return false;

  const std::uint64_t elapsed = connecting_.ElapsedMilliseconds();
  if (request_.connectTimeout && elapsed >= *request_.connectTimeout) {
    Trace(tracer_, kTraceInfo) << "reused connection seems to be dead. could not create new "
                                  "connection. no connect timeout left: requestTime "
                               << elapsed;
    return false;
  }
  Trace(tracer_, kTraceInfo)
      << "reused connection seems to be dead. close it and repeat. resuming connection timeout";
  CloseConnection(kDead);
  proxies_.ResetAuthentication();
  authorization_.Restart();
  return true;
}

Step<bool> HttpRequestImpl::Attempt(bool use_pool) {
  ResumeConnectTimeout();
  if (connection_ && (proxies_.HasChallenge() || authorization_.HasChallenge()) &&
      CanReuseConnection()) {
    Trace(tracer_, kTraceInfo) << "Second ntlm/negotiate step. Dont release proxy connection";
  } else if (connection_) {
    ReleaseConnection();
    proxies_.OnConnectionReleased();
  }
  co_await StopTransport();

  if (proxies_.InUse() && proxies_.NeedsLogin()) {
    Trace(tracer_, kTraceInfo) << (target_.is_https() ? " " : "")
                               << "Only ntlm with login is supported request for user & login";
    const bool again = co_await proxies_.RequestCredentials();
    if (!again) ThrowCheckResultFailed(eProxyConnectNoAuth);
    co_return true;
  }

  ++connection_attempts_;
  TraceAttempt();
  const bool tunnel = target_.is_https() && proxies_.InUse();
  try {
    co_await Connect(use_pool);
    if (tunnel && !connection_->IsSsl()) co_await SendConnectRequest();
  } catch (...) {
    const result_t result = ResultOf(std::current_exception());
    if (result == eCouldntResolveProxy || result == eCouldntResolveHost ||
        result == eCouldntConnect) {
      if (proxies_.TryNextProxy(result, 0)) co_return true;
    } else if (result == eTimeout || IsTimedOut(source_, caller_)) {
      proxies_.UpdateProxyAuthentication(eTimeout, 0);
    }
    throw;
  }

  if (target_.is_https() && !connection_->IsSsl()) {
    if (tunnel) {
      const bool again = co_await HandleTunnelAnswer();
      if (again) co_return true;
    }
    co_await UpgradeToSsl();
  } else if (tunnel) {
    Trace(tracer_, kTraceInfo) << "Proxy connection was reused for " << MaskedUrl{target_.url()};
  }
  ChooseProtocol();
  co_await SendRequest();

  if (proxies_.InUse() && !target_.is_https()) {
    const std::uint16_t status = transport_->GetStatusCode();
    Trace(tracer_, kTraceInfo) << "Proxy replied " << status;
    if (status == 403 || status == 407) {
      co_await IgnoreResponseBody();
      ResumeConnectTimeout();
      co_return co_await HandleProxyRefusal(status);
    }
    proxies_.OnAccepted();
  }
  co_return co_await NeedsAnotherLeg();
}

void HttpRequestImpl::TraceAttempt() const {
  const auto trace_try = [&](const char* how, string_view_t host_to_resolve) {
    Trace(tracer_, kTraceInfo) << "TryConnectAndReceiveHeaders" << how << " to "
                               << SchemeName(target_.scheme()) << " " << target_.host_name() << ":"
                               << target_.port() << "; hostToResolve " << host_to_resolve;
  };
  if (!proxies_.InUse()) {
    if (!proxies_.empty()) {
      Trace(tracer_, kTraceInfo) << " Proxy host is empty. Perform direct connection";
    }
    Trace(tracer_, kTraceInfo) << "Need to establish direct connection without proxy";
    trace_try("Direct", target_.host());
  } else if (target_.is_https()) {
    Trace(tracer_, kTraceInfo) << " Need to establish proxy tunnel for HTTPS";
    Trace(tracer_, kTraceInfo) << "AsyncConnect to " << MaskedUrl{target_.url()} << " using proxy "
                               << proxies_.GetHostAndPort();
  } else {
    Trace(tracer_, kTraceInfo) << "Trying to connect to proxy " << proxies_.GetHostAndPort();
    trace_try("ProxyHttp", proxies_.GetHost());
  }
}

Step<> HttpRequestImpl::Connect(bool use_pool) {
  if (connection_) {
    Trace(tracer_, kTraceInfo) << "Reuse current tcp connection " << connection_.get();
    co_return;
  }

  const bool via_proxy = proxies_.InUse();
  ConnectionContext::Parameters parameters{
      .scheme = string_t(SchemeName(target_.scheme())),
      .host = target_.host_name(),
      .port = via_proxy ? proxies_.current().proxyPort : target_.port(),
      .pool = use_pool ? &client_->connections.pool() : nullptr,
      .on_connecting = [this](const ip_endpoint_t& endpoint) {
        ReportConnection(ConnectionEvent::kConnecting, endpoint);
      }};
  if (connect_deadline_) parameters.timeout = connect_deadline_->RemainingMilliseconds();
  if (target_.is_https()) {
    parameters.partition = tls_.GetIdentity();
    if (via_proxy) parameters.partition.append(" ").append(target_.GetAuthority());
  }
  const bool to_endpoint = !via_proxy && target_.host() != target_.host_name();
  if (to_endpoint && request_.m_endpoint->family() == IpFamily::kIpv6) {
    parameters.scope_id = request_.m_endpoint->v6().scope_id;
  }
  ConnectionContext context(tracer_, client_->io, std::move(parameters));

  dns_client::DnsResolveResult resolved;
  if (to_endpoint) {
    resolved.addresses.push_back(request_.m_endpoint->address());
  } else {
    const string_t host = via_proxy ? proxies_.GetHost() : target_.host();
    const string_t bare_host(network::WithoutBrackets(host));
    const Phase phase(timings_, RequestPhase::kDnsResolve);
    resolved = co_await resolution_.Resolve(bare_host, via_proxy);
  }
  {
    const Phase phase(timings_,
                      via_proxy ? RequestPhase::kProxyConnect : RequestPhase::kServerConnect);
    const std::span<const ip_t> addresses = resolved.addresses;
    connection_ = co_await context.AsyncConnect(addresses, stop_);
  }
  connection_->SetKeepAlive(false);
  ReportConnection(ConnectionEvent::kConnected, connection_->GetRemoteEndpoint());
}

Step<bool> HttpRequestImpl::HandleTunnelAnswer() {
  const std::uint16_t status = transport_->GetStatusCode();
  Trace(tracer_, kTraceInfo) << " Proxy replied " << status;
  if (status == 200) {
    Trace(tracer_, kTraceInfo) << "Proxy tunnel is established with " << proxies_.GetHostAndPort();
    proxies_.OnAccepted();
    co_await StopTransport();
    co_return false;
  }

  const bool again = co_await HandleProxyRefusal(status);
  if (again) {
    if (proxies_.HasChallenge()) co_await IgnoreResponseBody();
    co_return true;
  }
  CloseConnection(kClosed);
  ThrowCheckResultFailedWithMessage(
      eCouldntConnect, "Missing connection for proxy " + std::to_string(release_state_) +
                           " connection counter " + std::to_string(connection_attempts_));
}

Step<bool> HttpRequestImpl::HandleProxyRefusal(std::uint16_t status) {
  const HttpHeaders& headers = transport_->GetResponseHeaders();
  bool again = true;
  if (status == 407) {
    again = co_await proxies_.HandleAuthenticationRequired(headers);
  } else {
    const result_t result = status == 403 ? eProxyConnectForbidden : eProxyConnectOther;
    if (!proxies_.TryNextProxy(result, status)) ThrowCheckResultFailed(result);
  }

  if (!proxies_.HasChallenge() && FindHeaderValue(headers, "Connection").empty()) {
    Trace(tracer_, kTraceWarning) << "Connection header was not found. Set keepalive to false";
    CloseConnection(kClosed);
  }
  if (!again) PauseConnectTimeout();
  co_return again;
}

Step<> HttpRequestImpl::UpgradeToSsl() {
  Trace(tracer_, kTraceInfo) << "NeedToUpgradeToSsl";
  co_await tls_.Handshake(*connection_, http2_ && http2_->IsHttp2Supported(), stop_);
  ReportConnection(ConnectionEvent::kTlsHandshakeDone, connection_->GetRemoteEndpoint());
  if (const std::string verdict = tls_.trust_flags();
      client_->HasFlag(http::kReportZevVerdicts) && !verdict.empty()) {
    http::RemoveHeaders(request_.headers, "qv-zev");
    request_.headers.push_back({"qv-zev", string_t(verdict)});
  }
  Trace(tracer_, kTraceInfo) << "AsyncHandshake completed";
  if (stop_.IsStopRequested()) ThrowCheckResultFailed(eCancelled);

  if (!tls_.NeedsRevocationCheck()) co_return;
  Trace(tracer_, kTraceInfo) << "CheckCertificateRevocation ";
  const Phase phase(timings_, RequestPhase::kRevocationCheck);
  co_await tls_.CheckRevocation(stop_);
}

// Also for a connection from the pool: others may be waiting to hear what the server speaks.
void HttpRequestImpl::ChooseProtocol() {
  if (!http2_) return;
  const bool selected = connection_->GetSelectedProtocol() == "h2";
  Trace(tracer_, kTraceInfo) << "h2 selected " << (selected ? "yes" : "no");
  if (selected) {
    http2_->SetConnection(std::move(connection_));
    return;
  }
  Trace(tracer_, kTraceInfo) << "Http2 is not supported for " << target_.host() << ":"
                             << target_.port();
  http2_->Http2ConnectionIsNotSupported();
  http2_ = {};
}

void HttpRequestImpl::ReportConnection(ConnectionEvent event, const ip_endpoint_t& endpoint) const {
  const auto& observer = client_->settings.connectionObserver;
  if (!observer) return;
  const string_t proxy_host = proxies_.GetHost();
  http::ConnectionInfo info;
  info.host = target_.host_name();
  info.endpoint = endpoint;
  if (!proxies_.empty()) {
    info.proxy = http::ConnectionInfo::Proxy{proxy_host, proxies_.current().proxyPort};
  }
  if (connection_) Guarded([&] { info.localEndpoint = connection_->LocalEndpoint(); });
  Trace(tracer_, kTraceInfo) << "Report connection info " << NameOf(event) << " " << info;
  observer(event, info);
}

void HttpRequestImpl::ReleaseConnection() {
  Trace(tracer_, kTraceInfo) << "Release connection " << connection_.get();
  tls_.Reset();
  if (!connection_) return;
  if (!request_.keepAlive) {
    Trace(tracer_, kTraceInfo) << "keep alive is set to false. release connection";
    return CloseConnection(kClosed);
  }
  client_->connections.pool().ReleaseConnection(std::move(connection_));
  release_state_ = kPooled;
}

void HttpRequestImpl::CloseConnection(ReleaseState state) {
  if (connection_) std::exchange(connection_, nullptr)->Close();
  release_state_ = state;
}

void HttpRequestImpl::ResumeConnectTimeout() {
  if (connect_timeout_ || !connect_time_left_) return;
  connect_deadline_.emplace(*connect_time_left_);
  connect_timeout_.emplace(*client_->io, tracer_, source_, *connect_time_left_);
}

void HttpRequestImpl::PauseConnectTimeout() {
  if (!connect_timeout_) return;
  connect_time_left_ = connect_deadline_->RemainingMilliseconds();
  connect_timeout_.reset();
}

}  // namespace network_casablanca
