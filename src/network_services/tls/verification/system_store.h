// The verdict of the system's own CAs on a server, apart from any connection.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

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

struct ChainStatus {
  bool checked = false;
  CertificateStatusError error = kCertificateOk;
  std::vector<oxu::bytes_t> chain = {};  // from the system's root down

  bool trusted() const { return checked && error == kCertificateOk; }
};

// Whether the DER certificates, the server's own first, prove the host of the URL. The system knows
// nothing of revocations: those are the caller's to ask about. Reads the system's CAs anew, which
// takes long. Raises CheckFailedException for a server's certificate or a URL that is of no use,
// CheckResultFailedException for another certificate, and what ParseUrl raises.
ChainStatus CheckChainBySystemPolicy(oxu::TracerRef tracer, oxu::string_view_t url,
                                     std::span<const oxu::byte_range_t> certificates);

}  // namespace network_services
