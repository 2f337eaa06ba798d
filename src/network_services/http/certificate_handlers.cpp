#include "network_services/http/certificate_handlers.h"

#include <vector>

namespace network_services::http_client {

oxu::result_t ValidateCertificateChain(ICertificateHandler& handler,
                                       const CertificateRequestView& request,
                                       std::span<const CertificateCheckResult> chain) {
  std::vector<CertificateView> views;
  for (const CertificateCheckResult& entry : chain) views.push_back({entry.der, entry.flags});
  return handler.ValidateCertificateChain(request, views);
}

oxu::result_t OnHttpsValidateCertificates(IHttpCertificateHandler& handler, IHttpClient* client,
                                          const HttpRequestInfo& request,
                                          std::span<const CertificateCheckResult> chain,
                                          bool* accepted) {
  constexpr std::pair<CertificateErrorFlags, ChainEntryStatus> kStatuses[] = {
      {kCertificateHostNameMismatch, ChainEntryStatus::kWrongHostName},
      {kCertificateOtherError, ChainEntryStatus::kOtherError},
      {kCertificateValidityError, ChainEntryStatus::kOutsideValidityPeriod},
      {kCertificateSignatureError, ChainEntryStatus::kBadSignature},
      {kCertificateTrustError, ChainEntryStatus::kNotTrusted}};
  std::vector<CertificateWithStatuses> copies;
  for (const CertificateCheckResult& entry : chain) {
    CertificateWithStatuses& copy = copies.emplace_back();
    copy.der = oxu::bytes_t(entry.der.begin(), entry.der.end());
    for (const auto& [flag, status] : kStatuses) {
      if (entry.flags & flag) copy.statuses.push_back(status);
    }
  }
  *accepted = false;
  return handler.OnHttpsValidateCertificates(client, request, copies, accepted);
}

}  // namespace network_services::http_client
