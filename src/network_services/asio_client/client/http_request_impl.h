// One request, from the choice of its protocol to the report of how it went. Start and
// CancelAndWait are for other threads; all else runs on the I/O thread.
//
//   http_request_impl.cpp   the whole: redirects, the answer's delivery, the end
//   request_exchange.cpp    sending the request until there is an answer to it
#pragma once

#include <memory>
#include <optional>

#include "network_services/asio_client/client/auth/server_authorization.h"
#include "network_services/asio_client/client/client_services.h"
#include "network_services/asio_client/client/request_connection.h"
#include "network_services/asio_client/client/request_upload.h"
#include "network_services/http/request_timings.h"
#include "oxu/threading/io_context/timeout.h"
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
  void ApplyEndpoint();
  oxu::Task<> Work();
  oxu::Step<> Run();
  oxu::string_view_t GetRedirectLocation() const;
  oxu::Step<bool> FollowRedirect();
  void ForgetOrigin();
  void Deliver();
  oxu::Step<> ReadBody();
  oxu::result_t ToResult(std::exception_ptr failure) const;
  http::HttpErrorInfo MakeErrorInfo(oxu::result_t result, std::exception_ptr failure) const;
  void Report(oxu::result_t result, std::exception_ptr failure);

  // Ends with the header of the answer read.
  oxu::Step<> Exchange();
  void BeginLogOnAgain();
  bool MayRepeat(const std::exception_ptr& failure);
  oxu::Step<> SendRequest();
  oxu::Step<> SendRequestAndReadHeaders();
  // Whether the request is to be sent again before there is an answer for the caller.
  oxu::Step<bool> NeedsAnotherAttempt();
  oxu::Step<bool> NeedsAnotherLeg();
  oxu::Step<> IgnoreResponseBody();
  oxu::Step<> StopTransport();
  // The answer is read while the body is being sent.
  oxu::Task<> Upload();
  oxu::Step<> BesideUpload(oxu::Step<> reading);
  oxu::Step<> FinishUpload();
  oxu::Step<> StopUpload();
  // Stops the source when nothing is sent or received for that long. Without a time never.
  void LimitStandstill(const oxu::CancellationSource& source,
                       std::optional<std::uint64_t> milliseconds);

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
  RequestConnection connection_;
  RequestUpload upload_;
  ProgressReporter progress_;

  // A first leg of NTLM goes without the body, until one turns out not to be challenged.
  bool may_withhold_body_ = true;
  bool may_send_head_ = true;  // in its place, to a proxy
  bool body_withheld_ = false;
  oxu::ObjectPtr<IHttpTransport> transport_;
  oxu::CancellationSource exchange_{nullptr};  // of the transport, whose connection ends with it
  std::optional<oxu::Timeout> standstill_;
  std::optional<oxu::Task<>> uploading_;
  std::exception_ptr upload_failure_;

  StreamBuffer output_;
  const oxu::Completion<HttpResponse> response_;
  const oxu::Completion<> body_done_;
  oxu::platform::Event finished_{oxu::platform::Event::kManualReset};
};

}  // namespace network_casablanca
