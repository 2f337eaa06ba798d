// One request, from the choice of its protocol to the report of how it went. Start and
// CancelAndWait are for other threads; all else runs on the I/O thread.
//
//   http_request_impl.cpp    the whole: redirects, the answer's delivery, the end
//   request_connection.cpp   getting a connection: HTTP/2 sessions, proxies, tunnels, TLS
//   request_exchange.cpp     sending over it, and reading what comes back
#pragma once

#include <memory>
#include <optional>

#include "network_services/asio_client/client/auth/server_authorization.h"
#include "network_services/asio_client/client/client_services.h"
#include "network_services/asio_client/client/proxy_chain.h"
#include "network_services/asio_client/client/request_upload.h"
#include "network_services/asio_client/client/tls_connection_state.h"
#include "network_services/asio_client/connection/tcp_connection_pool.h"
#include "network_services/asio_client/http1/http1_transport.h"
#include "network_services/asio_client/http2/http2_session_cache.h"
#include "network_services/http/request_timings.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/threading/io_context/timeout.h"
#include "oxu/threading/io_context/timers.h"
#include "platform/threads/event.h"

namespace network_casablanca {

class HttpRequestImpl : public std::enable_shared_from_this<HttpRequestImpl> {
 public:
  // Raises for a request that can't be sent.
  HttpRequestImpl(std::shared_ptr<ClientServices> client, RequestSettings request,
                  const oxu::CancellationToken& token, oxu::ITracer* tracer);
  ~HttpRequestImpl();

  oxu::Task<HttpResponse> Start();
  void CancelAndWait();

 private:
  enum ReleaseState { kHeld = 0, kPooled = 1, kDead = 2, kClosed = 4 };

  void ApplyEndpoint();
  oxu::Step<> Run();
  oxu::string_view_t GetRedirectLocation() const;
  oxu::Step<bool> FollowRedirect();
  void ForgetOrigin();
  void Deliver();
  oxu::Step<> ReadBody();
  oxu::result_t ToResult(std::exception_ptr failure) const;
  http::HttpErrorInfo MakeErrorInfo(oxu::result_t result, std::exception_ptr failure) const;
  void Report(oxu::result_t result, std::exception_ptr failure);
  oxu::Step<> Complete(std::exception_ptr failure);

  // Each of these three ends with the header of the answer read.
  oxu::Step<> Exchange();
  oxu::Step<> ExchangeOverAnyConnection();
  oxu::Step<> ExchangeOverOwnConnection();
  oxu::Step<bool> JoinHttp2Session();
  bool ReplaceDeadConnection();
  // These answer whether another attempt is to follow.
  oxu::Step<bool> Attempt(bool use_pool);
  oxu::Step<bool> HandleTunnelAnswer();
  oxu::Step<bool> HandleProxyRefusal(std::uint16_t status);
  oxu::Step<bool> NeedsAnotherLeg();

  void TraceAttempt() const;
  oxu::Step<> Connect(bool use_pool);
  oxu::Step<> UpgradeToSsl();
  void ChooseProtocol();
  void ReportConnection(http::ConnectionEvent event, const oxu::ip_endpoint_t& endpoint) const;
  void ReleaseConnection();
  void CloseConnection(ReleaseState state);
  // The time for connecting runs only while no request is being sent.
  void ResumeConnectTimeout();
  void PauseConnectTimeout();

  oxu::Step<> SendRequest();
  oxu::Step<> SendConnectRequest();
  void CreateTransport(const RequestSettings& request, Http1Route route);
  oxu::Step<> SendRequestAndReadHeaders();
  oxu::Step<> IgnoreResponseBody();
  oxu::Step<> StopTransport();
  bool CanReuseConnection() const;
  // Limits what happens while the result lives, when there is a time.
  std::optional<oxu::Timeout> Limit(std::optional<std::uint64_t> milliseconds) const;

  const std::shared_ptr<ClientServices> client_;
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::CancellationToken caller_;
  const oxu::CancellationSource source_;  // also stopped by the limits and by the client's end
  const oxu::CancellationToken stop_ = source_.GetToken();
  http::HttpRequestTimings timings_;

  RequestSettings request_;
  oxu::network::RequestTarget target_;
  bool automatic_sni_ = false;
  bool automatic_host_ = false;
  std::uint32_t redirects_ = 0;
  std::optional<oxu::string_t> unfollowed_location_;

  ServerAuthorization authorization_;
  ProxyChain proxies_;
  HostResolution resolution_;
  TlsConnectionState tls_;
  RequestUpload upload_;
  ProgressReporter progress_;

  oxu::Stopwatch connecting_;  // since the proxies are known
  std::optional<std::uint64_t> connect_time_left_;
  std::optional<oxu::Deadline> connect_deadline_;
  std::optional<oxu::Timeout> connect_timeout_;
  std::uint32_t connection_attempts_ = 0;
  ReleaseState release_state_ = kHeld;
  std::shared_ptr<TcpSocket> connection_;  // null once an HTTP/2 session has it
  Http2Lease http2_;
  bool joined_http2_session_ = false;  // one that another request has connected

  // A first leg of NTLM goes without the body, until one turns out not to be challenged.
  bool may_withhold_body_ = true;
  bool body_withheld_ = false;
  oxu::ObjectPtr<IHttpTransport> transport_;

  StreamBuffer output_;
  const oxu::Completion<HttpResponse> response_;
  const oxu::Completion<> body_done_;
  oxu::platform::Event finished_{oxu::platform::Event::kManualReset};
};

}  // namespace network_casablanca
