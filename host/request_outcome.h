// Hears how an HTTP request ends, and says in words what went wrong.
//
//   const auto outcome = MakeObject<RequestOutcome>();
//   config.certificateHandler = outcome.get();  // to learn what is wrong with a certificate
//   host.Provide<IHttpsErrorSink>(outcome);     // to learn of a revocation
//   ... send with `outcome` as the callback, and wait ...
//   outcome->ThrowIfFailed();
//
// It is made for one request: it can't tell whose certificate it hears of.
#pragma once

#include <mutex>

#include <oxu/host/explain.h>
#include <oxu/network_services/http/http_client.h>
#include <oxu/network_services/tls/https_errors.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

class RequestOutcome : public Implements<network_services::http_client::IHttpRequestCallbackC,
                                         network_services::http_client::ICertificateHandler,
                                         network_services::IHttpsErrorSink> {
 public:
  // Raises std::runtime_error unless the request has ended with a status of 2xx.
  void ThrowIfFailed() const;

  result_t RequestCompleted(
      result_t result, const network_services::http_client::HttpResponseView* response) override;
  // Accepts a chain only when the client has found no fault in it.
  result_t ValidateCertificateChain(
      const network_services::http_client::CertificateRequestView& request,
      range_t<const network_services::http_client::CertificateView*> chain) override;
  result_t HttpsErrorOccurs(const network_services::VerificationErrors& errors) override;

 private:
  mutable std::mutex mutex_;
  result_t result_ = eNotReady;
  int status_ = 0;
  const char* refusal_ = nullptr;
};

}  // namespace oxu::host
