/*
 * Sorts the X509_V_ERR_ numbers into the coarser flags that the rest of the verification works
 * with.
 */
#include "network_services/tls/verification/check_result.h"

#include <openssl/x509_vfy.h>

namespace network_services {

std::uint32_t VerifyErrorToFlags(int error) {
  switch (error) {
    case X509_V_ERR_UNABLE_TO_DECRYPT_CERT_SIGNATURE:
    case X509_V_ERR_UNABLE_TO_DECODE_ISSUER_PUBLIC_KEY:
    case X509_V_ERR_CERT_SIGNATURE_FAILURE:
      return kCertificateSignatureError;
    case X509_V_ERR_CERT_NOT_YET_VALID:
    case X509_V_ERR_CERT_HAS_EXPIRED:
    case X509_V_ERR_ERROR_IN_CERT_NOT_BEFORE_FIELD:
    case X509_V_ERR_ERROR_IN_CERT_NOT_AFTER_FIELD:
      return kCertificateValidityError;
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
    case X509_V_ERR_INVALID_CA:
    case X509_V_ERR_CERT_UNTRUSTED:
      return kCertificateTrustError;
  }
  // An issuer that OpenSSL doesn't know also ends here, which matters to ZevCertificatesChecker:
  // it can make this flag good. X509_V_OK would get it too, so ask only about errors.
  return kCertificateOtherError;
}

}  // namespace network_services
