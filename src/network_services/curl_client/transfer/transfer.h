// One exchange with a server, on an easy handle of its own: a request makes one for each redirect,
// each proxy and each round of a proxy's authentication. From Start until it has completed, it and
// its request belong to the processor's thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "network_services/curl_client/route/proxy_route.h"
#include "network_services/curl_client/transfer/progress_counter.h"
#include "network_services/curl_client/transfer/tls_hook.h"
#include "network_services/http/content_decoder.h"
#include "network_services/http/redirects.h"
#include "network_services/http/sent_request.h"

namespace network_services::http_client {

inline constexpr std::uint16_t kProxyAuthenticationRequired = 407;

struct TransferOutcome {
  oxu::result_t result = oxu::sOk;
  int code = CURLE_OK;  // libcurl's, or kTransferRemoved
  HttpResponseParams response;
  std::string redirect_url;
  oxu::ip_endpoint_t endpoint;  // the address that was connected to, with the URL's port
  oxu::optional_t<oxu::ip_endpoint_t> local_endpoint;
  bool http2 = false;
  bool met_ending_connection = false;  // no answer came; another connection may have more luck
  bool may_be_carried_out = false;     // whatever came of it, and must not be twice
  bool server_asks = false;            // for a log-on by NTLM
  bool lacks_body = false;             // what was answered, for a log-on that nobody asks for
  bool needless_at_server = false;     // that log-on, or else at the proxy
};

// Whether the request goes on to where this answer points.
inline bool IsFollowedRedirect(const Request& request, long status, const HttpHeaders& headers) {
  return request.params.MaximumRedirectsCount > 0 && !GetFollowedLocation(status, headers).empty();
}

// Its texts lie in the arguments.
ConnectionInfo MakeConnectionInfo(const Request& request, const CurlProxyRecord& proxy,
                                  const TransferOutcome& outcome);

class Transfer final : public IProcessorRequest,
                       public std::enable_shared_from_this<Transfer>,
                       private TlsHook::Owner {
 public:
  // The arguments must live until it has completed, or else until it dies.
  Transfer(Request& request, const CurlProxyRecord& proxy, ProgressCounter& progress);

  void AddResolveEntry(const std::string& entry) { handles_.AddResolveEntry(entry.c_str()); }

  // Unless this raises, `completed` is called once, on the processor's thread.
  void Start(std::function<void()> completed);
  TransferOutcome TakeOutcome() { return std::move(outcome_); }

  AsyncHttpRequestProcessor& processor() const { return processor_->processor(); }

  CURL* easy() const override { return handles_.easy(); }
  bool NeedImpersonation() const override;
  int Resume() noexcept override;
  void SubRequestCompleted(int code) noexcept override;

 private:
  oxu::ip_endpoint_t RemoteEndpoint() const override { return outcome_.endpoint; }
  void OnTlsHandshakeDone() override;
  std::function<void()> MakeResumer() override;

  void SetCallbacks();
  template <class Answer, class Member>
  static Answer Call(void* transfer, Answer on_exception, Member member) noexcept;

  std::optional<std::size_t> HoldBack(const char* callback, std::size_t abort) const;
  std::size_t ReadFromIO(std::span<char> buffer);
  std::size_t WriteHeader(std::string_view line);
  void OnHeadEnded();
  void ChooseDecoders();
  std::size_t WriteToIO(std::span<const char> data);
  void WriteDecoded(oxu::byte_range_t data, std::size_t count);
  bool OnProgress(const HttpProgressInfo& progress);
  void LookAtSocket();
  bool IsRepeatedByLibcurl();
  curl_socket_t OnCurlOpenSocket(const curl_sockaddr& address);
  int OnPrerequestCallback(const char* remote, const char* local, int remote_port, int local_port);
  bool UsesHttp2() const;
  bool IsSpoilt() const;
  void End(CURLcode reason);
  void Report(ConnectionEvent event, const char* name) const;
  void CollectOutcome(int code);
  oxu::result_t Judge(int code) const;

  Request& request_;
  const RequestLog log_;
  const CurlProxyRecord& proxy_;
  ProgressCounter& progress_;
  const oxu::ObjectPtr<HttpProcessorFacade> processor_;
  CurlRequestHandles handles_;
  std::optional<TlsHook> tls_;
  std::function<void()> completed_;

  std::optional<SentRequest> sent_;                 // since the request may be on its way
  long connections_ = 0;                            // that libcurl has made for it
  std::shared_ptr<const ConnectionSocket> socket_;  // null for a UNIX socket
  std::size_t header_bytes_ = 0;  // of the present answer, with the informational ones before it
  bool head_ended_ = false;
  std::vector<std::unique_ptr<ContentDecoder>> decoders_;  // in the order of the codings
  CURLcode end_reason_ = CURLE_OK;  // of a transfer that we have ended ourselves
  oxu::result_t callback_failure_ = oxu::sOk;
  std::uint64_t moved_bytes_ = 0;  // in both directions, as of `latest_movement_`
  SentRequest::Clock::time_point latest_movement_;
  TransferOutcome outcome_;
};

}  // namespace network_services::http_client
