// What an OCSP answer or a CRL is judged by.
#pragma once

#include <algorithm>
#include <vector>

#include "network_services/revocation/x509/certificate_text.h"

namespace network_services::certificate_revocation_checker {

// By how much an authority's clock may be ahead of the check's, and its next answer late.
inline constexpr std::int64_t kToleranceSeconds = 300;

inline bool IsOutdated(datetime_t end, datetime_t time) {
  return time.ticks > end.ticks + kToleranceSeconds * datetime::kSecond;
}

// Owns nothing.
struct Verification {
  X509_STORE* store;  // the certificates of the server's chain
  // Those above the certificate in question; the last one is its issuer.
  STACK_OF(X509) * checked;
  datetime_t time;
};

// All that a verification depends on: the store's, a null, and the checked ones.
inline std::vector<X509*> CertificatesOf(const Verification& verification) {
  std::vector<X509*> certificates;
  const STACK_OF(X509_OBJECT)* const objects = X509_STORE_get0_objects(verification.store);
  for (int index = 0; index < sk_X509_OBJECT_num(objects); ++index) {
    certificates.push_back(X509_OBJECT_get0_X509(sk_X509_OBJECT_value(objects, index)));
  }
  std::ranges::sort(certificates);  // the store changes their order
  certificates.push_back(nullptr);
  for (int index = 0; index < sk_X509_num(verification.checked); ++index) {
    certificates.push_back(sk_X509_value(verification.checked, index));
  }
  return certificates;
}

}  // namespace network_services::certificate_revocation_checker
