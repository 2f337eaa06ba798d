// The verdict of the host's trust service, which may vouch for a chain whose root OpenSSL doesn't
// know, or condemn one that it accepts.
#pragma once

#include <string>

#include <oxu/network_services/tls/trust_service.h>
#include <oxu/runtime/services.h>

#include "network_services/tls/verification/check_result.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// One for each client, used by all its connections at once.
class ZevCertificatesChecker {
 public:
  // `first_mode` is set for the strategy kUseZevTrust. A host without the service, or with the
  // feature "HttpClient.DisableZevChecks", leaves every verdict to OpenSSL; a service that fails
  // raises its result.
  ZevCertificatesChecker(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                         oxu::string_view_t trace_tag, bool first_mode);

  bool HasVerifier() const { return static_cast<bool>(verifier_); }

  // When the service vouches, `results` ends with the certificate that it trusts, whose flags are
  // cleared. When it condemns the chain, or fails, the first has kCertificateTrustError.
  // `flags_text` receives the service's flags for each certificate, and `issuer` the issuer of the
  // trusted one if the service names it. Raises nothing.
  bool CheckCertificatesByZev(CertificateCheckResults& results, std::string& flags_text,
                              oxu::bytes_t* issuer = nullptr) const;

 private:
  using Answers = crypto::zev::IZevCertificateVerifier::Results;

  bool Judge(CertificateCheckResults& results, std::string& flags_text, oxu::bytes_t* issuer) const;
  Answers VerifyTlsCertificates(CertificateCheckResults results) const;
  std::vector<std::uint32_t> ReadFlags(const Answers& answers, std::string& flags_text) const;
  bool OpensslVerdict(CertificateCheckResults results) const;
  bool AcceptZevTrustedPrefix(CertificateCheckResults prefix) const;

  oxu::ObjectPtr<oxu::ITracer> tracer_;
  oxu::ObjectPtr<crypto::zev::IZevCertificateVerifier> verifier_;
  oxu::bytes_t purpose_;
};

}  // namespace network_services
