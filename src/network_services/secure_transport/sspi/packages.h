// What the sessions know of each security package.
#pragma once

#include <cstdint>

#include "network_services/secure_transport/checks.h"
#include "platform/security/security_package.h"

namespace oxu::secure_transport {

struct PackageInfo {
  sspi_package package;
  platform::SecurityPackage mechanism;
  std::uint32_t id;  // in frames
  std::uint32_t largest_token;
  const char* name;
  const char* comment;
};

// Integrity, privacy, connections.
inline constexpr std::uint32_t kPackageCapabilities = 0x13;

inline constexpr PackageInfo kPackages[] = {
    {sspi_package::Kerberos, platform::SecurityPackage::kKerberos, 0x7ED04F5E, 65'535, "Kerberos",
     "Kerberos V5 through GSSAPI"},
    {sspi_package::NTLM, platform::SecurityPackage::kNtlm, 0xC5C886CA, 2'888, "NTLM",
     "NTLM through GSSAPI"},
    {sspi_package::Negotiate, platform::SecurityPackage::kNegotiate, 0x3FDFE67F, 65'791,
     "Negotiate", "SPNEGO through GSSAPI"},
};

// Raises CheckFailedException for a value that names no package.
inline const PackageInfo& InfoOf(sspi_package package) {
  for (const PackageInfo& info : kPackages) {
    if (info.package == package) return info;
  }
  ThrowCheckFailed();
}

}  // namespace oxu::secure_transport
