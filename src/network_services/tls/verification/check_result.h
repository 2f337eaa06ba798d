// What was found wrong with each certificate of a server's chain.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include <oxu/runtime/crypto.h>

namespace network_services {

enum CertificateErrorFlags : std::uint32_t {
  kCertificateOtherError = 1,  // among them an issuer that is not known
  kCertificateValidityError = 2,
  kCertificateSignatureError = 4,
  kCertificateTrustError = 8,
  kCertificateHostNameMismatch = 16,
};

struct CertificateCheckResult {
  oxu::byte_range_t der;  // belongs to the verifier
  std::uint32_t flags = 0;
  std::vector<int> errors = {};  // the X509_V_ERR_ numbers behind the flags, in their order
};

// The server's own certificate comes first.
using CertificateCheckResults = std::span<CertificateCheckResult>;

// Of an X509_V_ERR_ number.
std::uint32_t VerifyErrorToFlags(int error);

}  // namespace network_services
