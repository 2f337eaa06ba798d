// Making and tracing the records of <oxu/network_services/tls/https_errors.h>.
#pragma once

#include <memory>
#include <ranges>

#include <oxu/network_services/tls/https_errors.h>

#include "openssl/binding.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// Raises CheckFailedException.
CertificateInfo MakeCertificateInfo(const X509* certificate);

// Of certificates in plain or owning pointers, in their order.
template <std::ranges::range Chain>
CertificateChainInfo MakeCertificateChainInfo(const Chain& chain, bool ocsp_stapling) {
  CertificateChainInfo info{.certificates = {}, .ocspStappling = ocsp_stapling};
  for (const auto& certificate : chain) {
    info.certificates.push_back(MakeCertificateInfo(std::to_address(certificate)));
  }
  return info;
}

// The chain may be null.
CertificateChainInfo MakeCertificateChainInfo(const STACK_OF(X509) * chain, bool ocsp_stapling);

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const CertificateErrorInfo& error);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, const HttpsErrorReport& error);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, const VerificationErrors& errors);

}  // namespace network_services
