// The one judge of servers' certificates, for both HTTP clients.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <openssl/types.h>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/network_services/tls/https_errors.h>

#include "network_services/tls/settings/tls_settings.h"
#include "network_services/tls/verification/check_result.h"
#include "network_services/tls/verification/zev_checker.h"

namespace network_services {

// The caller's last word on a chain, in place of OpenSSL's and the trust service's. It may overrule
// a wrong host name, but not the settings' demands on keys, signatures and purpose. It is asked
// again when another fault turns up after it has accepted.
using CertificateHandler = std::function<bool(std::span<const CertificateCheckResult> chain)>;

struct TrustPolicy {
  std::shared_ptr<const TlsSettings> settings;
  std::shared_ptr<const ZevCertificatesChecker> trust_checker = {};  // optional
  CertificateHandler handler = {};                                   // optional
};

struct VerifiedServer {
  std::string host;                  // for the reports
  oxu::ip_endpoint_t endpoint = {};  // for the reports
  std::string expected_name = {};    // what the certificate must be made out to; empty: `host`
};

// For one handshake, on one thread at a time.
class ChainVerifier {
 public:
  ChainVerifier(oxu::TracerRef tracer, TrustPolicy policy, VerifiedServer server);

  // OpenSSL's verify callback: false ends the handshake. The context must have SSL_VERIFY_PEER.
  bool Verify(bool preverified, X509_STORE_CTX* store) noexcept;

  // Hands over the faults found so far, also those that were overruled.
  oxu::vector_t<CertificateErrorInfo> TakeReports() { return std::exchange(reports_, {}); }

  // Whether Verify has answered false.
  bool refused() const { return refused_; }

  // The code of the latest report of a refused chain, or eInvalidPeerCertificate when only the
  // handler or the trust service refuses it. sOk for any other.
  oxu::result_t error() const {
    if (!refused_) return oxu::sOk;
    return oxu::Failed(last_error_) ? last_error_ : eInvalidPeerCertificate;
  }

  // The handler accepted a chain in which it was shown a fault of OpenSSL's: revocation is then not
  // checked. What the trust service has made good is no fault any more.
  bool handler_vouched() const { return handler_vouched_; }

  // The trust service's flags, such as "3,3"; empty when it was not asked.
  const std::string& trust_flags() const { return trust_flags_; }

  // The accepted chain for the revocation check, from its trusted end down to the server's own
  // certificate. Empty when none was accepted, as in a resumed handshake.
  const std::vector<std::shared_ptr<X509>>& chain() const { return accepted_; }

  // The issuer of the chain's first certificate in DER, when the trust service has named it.
  const oxu::bytes_t& trusted_issuer() const { return trusted_issuer_; }

 private:
  struct Step;

  bool Examine(bool preverified, X509_STORE_CTX* store);
  void KeepChain(const Step& step);
  void NoteError(const Step& step, int error);
  bool CheckHostName(const Step& step);
  bool CheckDemands(const Step& step);
  bool Decide(const Step& step);
  bool AskJudges(const Step& step, std::size_t* length);
  void Accept(const Step& step, std::size_t length);
  void Report(oxu::result_t code, const Step& step);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const TrustPolicy policy_;
  const VerifiedServer server_;

  // By depth: the server's own certificate is the first.
  std::vector<oxu::bytes_t> der_;
  std::vector<CertificateCheckResult> results_;

  bool openssl_error_ = false;
  bool host_checked_ = false;
  bool decided_ = false;
  bool leaf_waived_ = false;
  bool handler_vouched_ = false;
  bool refused_ = false;
  oxu::result_t last_error_ = oxu::sOk;
  oxu::vector_t<CertificateErrorInfo> reports_;
  std::string trust_flags_;
  std::vector<std::shared_ptr<X509>> accepted_;
  oxu::bytes_t trusted_issuer_;
};

}  // namespace network_services
