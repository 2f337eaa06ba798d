/*
 * Gathers what the HTTP client's callbacks report and turns it into one exception. The callbacks
 * store a result, a status and perhaps a refusal under mutex_, and ThrowIfFailed reads them under
 * the same lock. A refusal counts only if the request has failed, and then takes the place of the
 * general explanation.
 */
#include <oxu/host/request_outcome.h>

#include <stdexcept>

#include <oxu/network_services/http/http_errors.h>

namespace oxu::host {

namespace net = network_services;

void RequestOutcome::ThrowIfFailed() const {
  const std::lock_guard lock(mutex_);
  if (Failed(result_)) throw std::runtime_error(refusal_ ? refusal_ : Explain(result_));
  if (status_ == 407) throw std::runtime_error(Explain(net::eProxyConnectNoAuth));
  // Whole division keeps the class of the status: 204 gives 2 and passes, 301 gives 3. Without a
  // response the status is still 0 and is refused as well.
  if (status_ / 100 != 2) {
    throw std::runtime_error("the server answers with status " + std::to_string(status_));
  }
}

result_t RequestOutcome::RequestCompleted(result_t result,
                                          const net::http_client::HttpResponseView* response) {
  const std::lock_guard lock(mutex_);
  result_ = result;
  if (response) status_ = response->statusCode;
  return sOk;
}

result_t RequestOutcome::ValidateCertificateChain(
    const net::http_client::CertificateRequestView&,
    range_t<const net::http_client::CertificateView*> chain) {
  std::uint32_t faults = 0;
  // A fault in one certificate is enough to refuse the chain.
  for (const auto& certificate : chain) faults |= certificate.status;
  if (faults == 0) return sOk;

  const std::lock_guard lock(mutex_);
  // With several faults, the first match in this order is the one named.
  refusal_ =
      faults & net::kCertificateHostNameMismatch ? "the certificate is made out to another host"
      : faults & net::kCertificateValidityError  ? "the certificate has expired or is not valid yet"
                                                : "the certificate does not come from a trusted CA";
  return sFalse;
}

result_t RequestOutcome::HttpsErrorOccurs(const net::VerificationErrors& errors) {
  const std::lock_guard lock(mutex_);
  for (const net::HttpsErrorReport& report : errors.revocation) {
    if (report.code == net::eServerCertificateIsRevoked ||
        report.code == net::eCertificateUntrustedByOscp ||
        report.code == net::eCertificateUntrustedByOscpStappling) {
      refusal_ = "the certificate has been revoked";
    }
  }
  return sOk;
}

}  // namespace oxu::host
