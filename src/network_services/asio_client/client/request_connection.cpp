#include "network_services/asio_client/client/request_connection.h"

#include "network_services/asio_client/connection/connection_context.h"
#include "network_services/asio_client/http1/http1_transport.h"
#include "network_services/asio_client/http2/http2_transport.h"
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

constexpr int kMostVainAttempts = 4;
// Milliseconds. Each pause is so much longer than the one before, beginning with none: most who
// lose a connection find the next one sound.
constexpr std::uint64_t kPause = 500;

// With a hundred of these a session's window isn't used up.
constexpr std::uint64_t kMostSharedBody = 512;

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

RequestConnection::RequestConnection(ClientServices& client, ITracer* tracer,
                                     RequestSettings& request, const network::RequestTarget& target,
                                     http::HttpRequestTimings& timings,
                                     const CancellationSource& source,
                                     const CancellationToken& caller)
    : client_(client),
      tracer_(tracer),
      request_(request),
      target_(target),
      timings_(timings),
      source_(source),
      caller_(caller),
      limit_(*client_.io, tracer_, source_),
      proxies_(client_, tracer_, request_, target_, stop_, limit_, [this] { LeaveHttp2Session(); }),
      resolution_(client_, tracer_, stop_, request_.connectTimeout),
      tls_(client_, tracer_, request_, target_),
      unheard_(tracer_, {}),
      sent_{.may_be_done_twice =
                request_.method != RequestType::kPost || request_.isRepeatablePost} {}

Step<> RequestConnection::Begin() {
  vain_attempts_ = refusals_ = 0;
  may_use_http2_ = client_.settings.httpVersion == http::kHttp2 && target_.is_https();
  limit_.Start(request_.connectTimeout);
  co_await proxies_.Load();
}

Step<> RequestConnection::Open(bool keep) {
  if (pause_.RemainingMilliseconds() > 0) co_await SleepUntil(*client_.io, pause_, stop_);
  sent_.sent = http::SentRequest::Clock::now();
  limit_.Resume();
  KeepOrRelease(keep);
  if (http2_ && !http2_->TakesRequests()) http2_ = {};
  const bool kept = connection_ || http2_;  // from the request's former leg
  if (!kept) joined_ = false;
  if (!kept && may_use_http2_) joined_ = co_await JoinHttp2Session();
  for (bool open = http2_ && http2_->connection(); !open;) open = co_await Attempt();
  sent_.on_idle_connection = joined_ && !kept;
}

// The second leg of a log-on needs the connection of the first.
void RequestConnection::KeepOrRelease(bool keep) {
  if (!connection_) return;
  if (keep) {
    Trace(tracer_, kTraceInfo) << "Second ntlm/negotiate step. Dont release proxy connection";
  } else {
    ReleaseConnection();
    proxies_.OnConnectionReleased();
  }
}

string_t RequestConnection::GetHttp2Identity() const {
  return tls_.GetIdentity() + " " + proxies_.GetIdentity();
}

// False: the request needs a connection of its own, which becomes the session's if it holds one.
Step<bool> RequestConnection::JoinHttp2Session() {
  http2_identity_ = GetHttp2Identity();
  for (;;) {
    Trace(tracer_, kTraceInfo) << "Get http2 session from cache";
    http2_ = client_.connections.http2_sessions().GetHttp2Session(
        target_.port(), target_.host(), http2_identity_, NeedsOwnSession());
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
    try {
      const bool supported = co_await UntilStopped(http2_->ConnectFinished(), stop_);
      status = http2_->status();
      Trace(tracer_, kTraceInfo) << "Got http2 connection supported " << supported << " "
                                 << http::HttpsResultCodeWithText(status);
      if (!supported) co_return false;
    } catch (...) {
      Trace(tracer_, kTraceInfo) << "Failed to get http2 connection";
      http2_ = {};
      throw;
    }
    // There may be more who wait than the session takes. That another request gave up says nothing
    // about the server, nor does a session that has ended since.
    if (!http2_->connection() && status != eCancelled && status != eTimeout) {
      ThrowCheckResultFailed(status);
    }
    http2_ = {};
  }
}

// Before a person is asked for a password: the requests that wait for the session make their own
// way, and wait for him without a limit too.
void RequestConnection::LeaveHttp2Session() {
  if (http2_ && http2_->status() == eNotInitialized) http2_->OnSessionError(eCancelled);
  http2_ = {};
}

// A server that restarts may drop what shares a session without a word. And bodies share the
// session's window of 64 KiB: a server that doesn't read one of them would hold up the others. Who
// was refused twice could be so again among others. And one of them may be what ends each session:
// the last attempt goes alone.
bool RequestConnection::NeedsOwnSession() const {
  return refusals_ > 1 || vain_attempts_ == kMostVainAttempts - 1 || !sent_.may_be_done_twice ||
         request_.body.GetSize().value_or(0) > kMostSharedBody;
}

TcpSocket* RequestConnection::GetSocket() const {
  return connection_ ? connection_.get() : http2_ ? http2_->connection().get() : nullptr;
}

bool RequestConnection::ReplaceDeadConnection(const IHttpTransport* transport) {
  TcpSocket* const socket = GetSocket();
  sent_.refused = transport && transport->IsUntouched();
  sent_.untouched = !transport || sent_.refused;
  // Over HTTP/2 the answer to a ping may be what it hasn't read.
  sent_.partly_unread = socket && socket->last_heard() < sent_.sent && socket->HasLostBytes();
  if (!sent_.MayBeSentAgain(vain_attempts_) || ++vain_attempts_ == kMostVainAttempts) return false;
  if (sent_.untouched) ++refusals_;
  pause_ = Deadline((vain_attempts_ - 1) * kPause);
  if (transport && transport->IsHttp2()) {
    may_use_http2_ = !http2_->WantsHttp1();
    // A server that has forgotten one session may have forgotten others.
    if (sent_.partly_unread) {
      client_.connections.http2_sessions().RetireSilent(socket->GetRemoteEndpoint(), sent_.sent);
    }
    http2_ = {};
    return true;
  }
  Trace(tracer_, kTraceInfo)
      << "reused connection seems to be dead. close it and repeat. resuming connection timeout";
  CloseConnection();
  proxies_.ResetAuthentication();
  return true;
}

ObjectPtr<IHttpTransport> RequestConnection::CreateTransport(const TransportSettings& settings) {
  sent_.sent = http::SentRequest::Clock::now();
  if (!connection_) return CreateHttp2Transport(settings, http2_.router());
  return CreateHttp1Transport(settings, connection_,
                              IsToProxy() ? Http1Route::kProxy : Http1Route::kServer);
}

Step<bool> RequestConnection::Attempt() {
  if (proxies_.InUse() && proxies_.NeedsLogin()) {
    Trace(tracer_, kTraceInfo) << (target_.is_https() ? " " : "")
                               << "Only ntlm with login is supported request for user & login";
    const bool again = co_await proxies_.RequestCredentials();
    if (!again) ThrowCheckResultFailed(eProxyConnectNoAuth);
    co_return false;
  }

  ++attempts_;
  TraceAttempt();
  const bool tunnel = target_.is_https() && proxies_.InUse();
  ObjectPtr<IHttpTransport> proxy;
  try {
    co_await Connect();
    if (tunnel && !connection_->IsSsl()) proxy = co_await SendConnectRequest();
  } catch (...) {
    const result_t result = ResultOf(std::current_exception());
    if (result == eCouldntResolveProxy || result == eCouldntResolveHost ||
        result == eCouldntConnect) {
      if (proxies_.TryNextProxy(result, 0)) co_return false;
    } else if (result == eTimeout || IsTimedOut(source_, caller_)) {
      proxies_.UpdateProxyAuthentication(eTimeout, 0);
    }
    throw;
  }

  if (target_.is_https() && !connection_->IsSsl()) {
    if (proxy) {
      const bool stands = co_await HandleTunnelAnswer(*proxy);
      if (!stands) co_return false;
    }
    co_await UpgradeToSsl();
  } else if (tunnel) {
    Trace(tracer_, kTraceInfo) << "Proxy connection was reused for " << MaskedUrl{target_.url()};
  }
  ChooseProtocol();
  co_return true;
}

void RequestConnection::TraceAttempt() const {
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

Step<> RequestConnection::Connect() {
  if (connection_) {
    Trace(tracer_, kTraceInfo) << "Reuse current tcp connection " << connection_.get();
    co_return;
  }

  const bool via_proxy = proxies_.InUse();
  ConnectionContext::Parameters parameters{
      .scheme = string_t(SchemeName(target_.scheme())),
      .host = target_.host_name(),
      .port = via_proxy ? proxies_.current().proxyPort : target_.port(),
      .pool = vain_attempts_ == 0 ? &client_.connections.pool() : nullptr,
      .on_connecting = [this](const ip_endpoint_t& endpoint) {
        joined_ = false;
        ReportConnection(ConnectionEvent::kConnecting, endpoint);
      }};
  parameters.timeout = limit_.GetRemaining();
  if (target_.is_https()) {
    parameters.partition = tls_.GetIdentity();
    if (via_proxy) {
      parameters.partition.append(" ").append(target_.GetAuthority());
      parameters.partition.append(" ").append(proxies_.GetUserName());
    }
  }
  const bool to_endpoint = !via_proxy && target_.host() != target_.host_name();
  if (to_endpoint && request_.m_endpoint->family() == IpFamily::kIpv6) {
    parameters.scope_id = request_.m_endpoint->v6().scope_id;
  }
  ConnectionContext context(tracer_, client_.io, std::move(parameters));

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
    joined_ = true;  // unless it has to make one
    connection_ = co_await context.AsyncConnect(addresses, stop_);
  }
  keep_alive_ = false;
  ReportConnection(ConnectionEvent::kConnected, connection_->GetRemoteEndpoint());
}

Step<ObjectPtr<IHttpTransport>> RequestConnection::SendConnectRequest() {
  co_await proxies_.Prepare();
  RequestSettings request(RequestType::kGet, target_.url());
  proxies_.AddHeaders(request.headers);
  const TransportSettings settings{
      .tracer = ObjectPtr(tracer_),
      .token = stop_,
      .url = target_.url(),
      .request = request,
      .output = {},
      .progress = unheard_,
      .io = client_.io,
      .chunkSize = client_.settings.internalReceiveBufferSize.value_or(0),
      .traceProtected = client_.trace_protected};
  const auto transport = CreateHttp1Transport(settings, connection_, Http1Route::kTunnel);

  const std::optional<Timeout> limit = LimitRequest();
  co_await transport->WriteRequestHttpHeaders();
  co_await transport->ReadReaponseHttpHeaders();
  tunnel_status_ = transport->GetStatusCode();
  co_return transport;
}

Step<bool> RequestConnection::HandleTunnelAnswer(IHttpTransport& proxy) {
  Trace(tracer_, kTraceInfo) << " Proxy replied " << tunnel_status_;
  if (tunnel_status_ == 200) {
    Trace(tracer_, kTraceInfo) << "Proxy tunnel is established with " << proxies_.GetHostAndPort();
    proxies_.OnAccepted();
    co_return true;
  }

  const bool again = co_await HandleProxyRefusal(proxy);
  if (!again) {
    CloseConnection();
    ThrowCheckResultFailedWithMessage(
        eCouldntConnect,
        "Missing connection for proxy 4 connection counter " + std::to_string(attempts_));
  }
  if (proxies_.HasChallenge()) {
    const std::optional<Timeout> limit = LimitRequest();
    co_await proxy.ReadAndIgnoreResponseBody();
  }
  KeepOrRelease(proxies_.HasChallenge() && CanReuse(proxy));
  co_return false;
}

Step<bool> RequestConnection::HandleProxyRefusal(const IHttpTransport& proxy) {
  const std::uint16_t status = proxy.GetStatusCode();
  const HttpHeaders& headers = proxy.GetResponseHeaders();
  bool again = true;
  if (status == 407) {
    again = co_await proxies_.HandleAuthenticationRequired(headers);
  } else {
    proxies_.OnAccepted();
    const result_t result = status == 403 ? eProxyConnectForbidden : eProxyConnectOther;
    if (!proxies_.TryNextProxy(result, status)) ThrowCheckResultFailed(result);
  }

  if (!proxies_.HasChallenge() && FindHeaderValue(headers, "Connection").empty()) {
    Trace(tracer_, kTraceWarning) << "Connection header was not found. Set keepalive to false";
    CloseConnection();
  }
  co_return again;
}

Step<> RequestConnection::UpgradeToSsl() {
  Trace(tracer_, kTraceInfo) << "NeedToUpgradeToSsl";
  // A session is for all who find it, so none goes through a tunnel that is this request's own.
  const bool offer_http2 = http2_ && http2_->status() != eNotSupported &&
                           !proxies_.BindsConnection() && http2_identity_ == GetHttp2Identity();
  co_await tls_.Handshake(*connection_, offer_http2, stop_);
  ReportConnection(ConnectionEvent::kTlsHandshakeDone, connection_->GetRemoteEndpoint());
  if (const std::string verdict = tls_.trust_flags();
      client_.HasFlag(http::kReportZevVerdicts) && !verdict.empty()) {
    http::RemoveHeaders(request_.headers, "qv-zev");
    request_.headers.push_back({"qv-zev", string_t(verdict)});
  }
  Trace(tracer_, kTraceInfo) << "AsyncHandshake completed";
  if (stop_.IsStopRequested()) ThrowCheckResultFailed(eCancelled);

  if (!tls_.NeedsRevocationCheck()) co_return;
  Trace(tracer_, kTraceInfo) << "CheckCertificateRevocation ";
  const Phase phase(timings_, RequestPhase::kRevocationCheck);
  co_await tls_.CheckRevocation(limit_.GetRemaining().value_or(UINT64_MAX), stop_);
}

// Also for a connection from the pool: others may be waiting to hear what the server speaks.
void RequestConnection::ChooseProtocol() {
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

void RequestConnection::ReportConnection(ConnectionEvent event,
                                         const ip_endpoint_t& endpoint) const {
  const auto& observer = client_.settings.connectionObserver;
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

bool RequestConnection::CanReuse(const IHttpTransport& transport) {
  const string_view_t header = FindHeaderValue(transport.GetResponseHeaders(), "Connection");
  return transport.CanReuseConnection() && !text::EqualsIgnoreCaseAscii(header, "close");
}

void RequestConnection::OnAnswered(const IHttpTransport& transport) {
  // A proxy that has refused a request may never read the rest of its body.
  const bool refused = transport.GetStatusCode() == 407;
  keep_alive_ = CanReuse(transport) && !refused && !proxies_.BindsConnection();
}

void RequestConnection::Release() {
  http2_ = {};
  ReleaseConnection();
}

void RequestConnection::ReleaseConnection() {
  Trace(tracer_, kTraceInfo) << "Release connection " << connection_.get();
  tls_.Reset();
  if (!connection_) return;
  if (!request_.keepAlive) {
    Trace(tracer_, kTraceInfo) << "keep alive is set to false. release connection";
    return CloseConnection();
  }
  client_.connections.pool().ReleaseConnection(std::move(connection_), keep_alive_);
}

void RequestConnection::CloseConnection() {
  if (connection_) std::exchange(connection_, nullptr)->Close();
}

void RequestConnection::OnSuccess(std::uint16_t status) {
  if (!joined_) proxies_.UpdateProxyAuthentication(sOk, status);
}

void RequestConnection::OnFailure(result_t result) {
  if (http2_ && http2_->status() == eNotInitialized) http2_->OnSessionError(result);
  resolution_.OnFailure();
  const TcpSocket* const socket = GetSocket();
  if (!socket || !sent_.HasWaitedInVain(result, socket->last_heard())) return;
  const ip_endpoint_t peer = socket->GetRemoteEndpoint();
  client_.connections.pool().DropSilent(sent_.sent, &peer);
  client_.connections.http2_sessions().RetireSilent(peer, sent_.sent);
}

ip_endpoint_t RequestConnection::GetRemoteEndpoint() const {
  return connection_ ? connection_->GetRemoteEndpoint() : ip_endpoint_t{};
}

std::optional<Timeout> RequestConnection::LimitRequest() const {
  if (!request_.requestTimeout) return std::nullopt;
  return std::optional<Timeout>(std::in_place, *client_.io, tracer_, source_,
                                *request_.requestTimeout);
}

}  // namespace network_casablanca
