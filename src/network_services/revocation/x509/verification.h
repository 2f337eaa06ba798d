// What an OCSP answer or a CRL is judged by.
#pragma once

#include "network_services/revocation/x509/certificate_text.h"

namespace network_services::certificate_revocation_checker {

// By how much an authority's clock may be ahead of the check's.
inline constexpr std::int64_t kToleranceSeconds = 300;

// Owns nothing.
struct Verification {
  X509_STORE* store;  // the certificates of the server's chain
  // Those above the certificate in question; the last one is its issuer.
  STACK_OF(X509) * checked;
  datetime_t time;
};

}  // namespace network_services::certificate_revocation_checker
