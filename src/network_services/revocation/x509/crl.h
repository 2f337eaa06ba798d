// Certificate revocation lists.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include <oxu/runtime/io.h>

#include "network_services/revocation/x509/verification.h"
#include "openssl/io_bio.h"

namespace network_services::certificate_revocation_checker {

// A decoded CRL, which threads may share.
class Crl {
 public:
  // The DER at the beginning of the stream. Null, with `failure` and OpenSSL's error in the trace,
  // when that is no CRL.
  static std::shared_ptr<Crl> Read(TracerRef tracer, const openssl::IoBioMethod& method,
                                   IIO* stream, std::string_view failure);

  explicit Crl(openssl::X509CrlPtr list) : list_(std::move(list)) {}

  X509_CRL* get() const { return list_.get(); }

  // X509_CRL_verify, which hashes the whole list: it is done once for the same signer.
  int VerifySignature(X509* signer);

  bool Lists(X509* certificate);

 private:
  const openssl::X509CrlPtr list_;
  std::mutex mutex_;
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
