#include <oxu/host/request_outcome.h>

#include <stdexcept>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>

namespace oxu::host {
namespace {

namespace net = network_services;

std::string InWords(result_t result) {
  constexpr std::pair<result_t, const char*> kWords[] = {
      {net::eInvalidUrl, "the address is not valid"},
      {net::eCouldntResolveHost, "the server's name is not known"},
      {net::eCouldntResolveProxy, "the proxy's name is not known"},
      {net::eCouldntConnect, "no connection could be made"},
      {net::eTooManyRedirects, "the server redirects too often"},
      {net::eSslConnectError, "the TLS handshake has failed"},
      {net::eInvalidPeerCertificate, "the certificate could not be verified"},
      {net::eProxyConnectNoAuth, "the proxy wants other credentials"},
      {net::eUnexpectedNetworkError, "the connection has broken"}};
  for (const auto& [code, words] : kWords) {
    if (code == result) return words;
  }
  return std::string(net::HttpsErrorText(result));
}

}  // namespace

void RequestOutcome::ThrowIfFailed() const {
  const std::lock_guard lock(mutex_);
  if (Failed(result_)) throw std::runtime_error(refusal_ ? refusal_ : InWords(result_));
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
  for (const auto& certificate : chain) faults |= certificate.status;
  if (faults == 0) return sOk;

  const std::lock_guard lock(mutex_);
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

std::string Explain(const std::exception& error) {
  const auto* const own = dynamic_cast<const exception*>(&error);
  return own ? InWords(own->GetResultCode()) : error.what();
}

}  // namespace oxu::host
