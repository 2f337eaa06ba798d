// How a request gets to its server: over an HTTP/2 session that others use too, or over a
// connection of its own, idle or new, directly or through proxies, with TLS for https.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "network_services/asio_client/client/connect_limit.h"
#include "network_services/asio_client/client/proxy_chain.h"
#include "network_services/asio_client/client/tls_connection_state.h"
#include "network_services/asio_client/connection/tcp_connection_pool.h"
#include "network_services/asio_client/http2/http2_session_cache.h"
#include "network_services/asio_client/request/http_transport.h"
#include "network_services/asio_client/transport/transport_settings.h"
#include "network_services/http/request_timings.h"
#include "network_services/http/sent_request.h"

namespace network_casablanca {

class RequestConnection {
 public:
  // The request and its target are looked at anew for each connection. They, the client and the
  // timings must outlive it.
  RequestConnection(ClientServices& client, oxu::ITracer* tracer, RequestSettings& request,
                    const oxu::network::RequestTarget& target, http::HttpRequestTimings& timings,
                    const oxu::CancellationSource& source, const oxu::CancellationToken& caller);

  // For a new target: finds its proxies. The connection to the former one has been released.
  oxu::Step<> Begin();
  // Ends when a request can be sent, through the transport that the next operation makes. The
  // connection that it has already is released, unless it is to be kept for a log-on's second leg.
  oxu::Step<> Open(bool keep);
  oxu::ObjectPtr<IHttpTransport> CreateTransport(const TransportSettings& settings);

  // The time for all that. To be paused while the request is under way.
  ConnectLimit& limit() { return limit_; }

  // Whether requests are handed to a proxy, and not to the server or into a tunnel.
  bool IsToProxy() const { return proxies_.InUse() && !target_.is_https(); }
  ProxyChain& proxies() { return proxies_; }
  const ProxyChain& proxies() const { return proxies_; }
  // After a proxy has answered 403 or 407 to such a request. True: there is something new to try.
  oxu::Step<bool> HandleProxyRefusal(const IHttpTransport& proxy);

  // After a failure that came before any byte of an answer. `transport` is null when Open failed.
  // True: the request may be sent again, and there will be another connection for it.
  bool ReplaceDeadConnection(const IHttpTransport* transport);

  // Whether another request may follow on the connection after this answer.
  static bool CanReuse(const IHttpTransport& transport);
  // The answer has been read to its end.
  void OnAnswered(const IHttpTransport& transport);
  // Leaves the connection to others if they can use it.
  void Release();

  // Of the whole request, before the release.
  void OnSuccess(std::uint16_t status);
  void OnFailure(oxu::result_t result);

  TlsConnectionState& tls() { return tls_; }
  HostResolution& resolution() { return resolution_; }
  oxu::ip_endpoint_t GetRemoteEndpoint() const;  // empty while there is no connection
  // What the last proxy has answered when it was asked for a tunnel; 0 when none was.
  std::uint16_t tunnel_status() const { return tunnel_status_; }

 private:
  oxu::string_t GetHttp2Identity() const;
  oxu::Step<bool> JoinHttp2Session();
  void LeaveHttp2Session();
  // These two answer whether the connection stands. If not, another attempt is to follow.
  oxu::Step<bool> Attempt();
  oxu::Step<bool> HandleTunnelAnswer(IHttpTransport& proxy);
  oxu::Step<oxu::ObjectPtr<IHttpTransport>> SendConnectRequest();

  bool NeedsOwnSession() const;
  TcpSocket* GetSocket() const;  // that carries the request; null while there is none
  void TraceAttempt() const;
  oxu::Step<> Connect();
  oxu::Step<> UpgradeToSsl();
  void ChooseProtocol();
  void ReportConnection(http::ConnectionEvent event, const oxu::ip_endpoint_t& endpoint) const;
  void KeepOrRelease(bool keep);
  void ReleaseConnection();
  void CloseConnection();
  std::optional<oxu::Timeout> LimitRequest() const;

  ClientServices& client_;
  oxu::ITracer* const tracer_;
  RequestSettings& request_;
  const oxu::network::RequestTarget& target_;
  http::HttpRequestTimings& timings_;
  const oxu::CancellationSource source_;
  const oxu::CancellationToken stop_ = source_.GetToken();
  const oxu::CancellationToken caller_;

  ConnectLimit limit_;
  ProxyChain proxies_;
  HostResolution resolution_;
  TlsConnectionState tls_;
  ProgressReporter unheard_;  // of what is said to proxies to get a tunnel

  std::uint32_t attempts_ = 0;
  std::uint16_t tunnel_status_ = 0;
  http::SentRequest sent_;
  int vain_attempts_ = 0;                  // to get any byte of an answer
  int refusals_ = 0;                       // among them
  oxu::Deadline pause_{0};                 // before the next attempt
  std::shared_ptr<TcpSocket> connection_;  // null once an HTTP/2 session has it
  bool keep_alive_ = false;                // once the request is through with it
  bool may_use_http2_ = false;
  Http2Lease http2_;
  oxu::string_t http2_identity_;  // under which others look for that session
  bool joined_ = false;           // either of them, which another request has made
};

}  // namespace network_casablanca
