// The verdict of the system's own CAs on a server, apart from any connection.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

enum CertificateStatusError : std::uint32_t {
  kCertificateOk = 0,
  kCertificateRevoked = 0x80092010,
  kNoRevocationCheck = 0x80092012,
  kRevocationOffline = 0x80092013,
  kBadCertificateSignature = 0x80096004,
  kBadBasicConstraints = 0x80096019,
  kCertificateExpired = 0x800B0101,
  kValidityPeriodNesting = 0x800B0102,
  kUnknownCriticalExtension = 0x800B0105,
  kUntrustedRoot = 0x800B0109,
  kBrokenChain = 0x800B010A,
  kUntrustedTestRoot = 0x800B010D,
  kHostNameMismatch = 0x800B010F,
  kWrongUsage = 0x800B0110,
  kInvalidPolicy = 0x800B0113,
  kInvalidCertificateName = 0x800B0114,
};

std::string_view CertificateErrorName(std::uint32_t error);

// The system knows nothing of revocations, so the caller brings that knowledge: the status of a
// verified chain, root first. Asked again with `cache_only` after it has said kRevocationOffline.
using RevocationSource =
    std::function<CertificateStatusError(std::span<const oxu::bytes_t> chain, bool cache_only)>;

// Whether the DER certificates, the server's own first, prove the host of the URL. Raises
// CheckFailedException for a server's certificate or a URL that is of no use,
// CheckResultFailedException for another certificate, and what ParseUrl raises.
bool IsCertificateTrustedByWindowsStorage(oxu::TracerRef tracer, oxu::string_view_t url,
                                          std::span<const oxu::byte_range_t> certificates,
                                          const RevocationSource& revocation = {});

}  // namespace network_services
