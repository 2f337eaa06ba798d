// What was found wrong with each certificate of a server's chain.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include <oxu/network_services/tls/https_errors.h>
#include <oxu/runtime/value/range.h>

namespace network_services {

struct CertificateCheckResult {
  oxu::byte_range_t der;         // belongs to the verifier
  std::uint32_t flags = 0;       // CertificateErrorFlags
  std::vector<int> errors = {};  // the X509_V_ERR_ numbers behind the flags, in their order
};

// The server's own certificate comes first.
using CertificateCheckResults = std::span<CertificateCheckResult>;

// Of an X509_V_ERR_ number.
std::uint32_t VerifyErrorToFlags(int error);

}  // namespace network_services
