// Certificate revocation lists.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include <oxu/runtime/io.h>

#include "network_services/revocation/x509/crl_source.h"
#include "network_services/revocation/x509/verification.h"

namespace network_services::certificate_revocation_checker {

// Threads may share one. Its entries are decoded when its signature has been found good.
class Crl {
 public:
  // The DER at the beginning of the stream, which it reads further until then. Null, with `failure`
  // and OpenSSL's error in the trace, when that is no CRL.
  static std::shared_ptr<Crl> Read(TracerRef tracer, const openssl::IoBioMethod& method,
                                   IIO* stream, std::string_view failure);

  Crl(CrlSource source, const openssl::IoBioMethod& method)
      : source_(std::move(source)), method_(method) {}

  const CrlSource& source() const { return source_; }

  // Goes over the whole list, but only once for the same signer.
  bool VerifySignature(X509* signer);

  // These REQUIRE a good signature. A list that isn't understood proves nothing.
  X509_CRL* get() const { return list_.get(); }
  bool is_understood() const { return understood_; }
  bool Lists(X509* certificate);

 private:
  CrlSource source_;
  const openssl::IoBioMethod& method_;
  std::mutex mutex_;
  openssl::X509CrlPtr list_;
  bool understood_ = false;
  X509Ptr signer_;
};

// None when the field is missing or no time.
std::optional<datetime_t> GetNextUpdateTimeFromCrl(TracerRef tracer, const Crl& crl);
std::optional<datetime_t> GetLastUpdateTimeFromCrl(TracerRef tracer, const Crl& crl);

// Good or revoked. Raises unless the CRL is that of the certificate's own issuer, made for this
// certificate, and current: it comes by plain HTTP, so anyone on the way may have put another in
// its place.
CertificateStatus VerifyCrl(TracerRef tracer, X509* certificate, Crl& crl,
                            const Verification& verification);

}  // namespace network_services::certificate_revocation_checker
