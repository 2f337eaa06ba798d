// One exchange with a server, on an easy handle of its own: a request makes one for each redirect,
// each proxy and each round of a proxy's authentication. From Start until it has completed, it and
// its request belong to the processor's thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "network_services/curl_client/route/proxy_route.h"
#include "network_services/curl_client/transfer/progress_counter.h"
#include "network_services/curl_client/transfer/tls_hook.h"

namespace network_services::http_client {

struct TransferOutcome {
  oxu::result_t result = oxu::sOk;
  int code = CURLE_OK;  // libcurl's, or kTransferRemoved
  HttpResponseParams response;
  std::string redirect_url;
  oxu::ip_endpoint_t endpoint;  // the address that was connected to, with the URL's port
  oxu::optional_t<oxu::ip_endpoint_t> local_endpoint;
  bool http2 = false;
};

// Whether the request goes on to where an answer of this status points.
inline bool IsFollowedRedirect(const Request& request, long status) {
  return request.params.MaximumRedirectsCount > 0 &&
         (status == 301 || status == 302 || status == 307);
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
  int SeekIO(curl_off_t offset, int origin);
  std::size_t WriteHeader(std::string_view line);
  std::size_t WriteToIO(std::span<const char> data);
  curl_socket_t OnCurlOpenSocket(const curl_sockaddr& address);
  int OnPrerequestCallback(const char* remote, const char* local, int remote_port, int local_port);
  void Report(ConnectionEvent event, const char* name) const;
  void CollectOutcome(int code);

  Request& request_;
  const RequestLog log_;
  const CurlProxyRecord& proxy_;
  ProgressCounter& progress_;
  CurlRequestHandles handles_;
  std::optional<TlsHook> tls_;
  std::function<void()> completed_;
  std::size_t header_bytes_ = 0;
  TransferOutcome outcome_;
};

}  // namespace network_services::http_client
