/*
 * Keeps the system's version from the first call on and packs it into one number on request.
 */
#include "oxu/runtime/process/os_version.h"

#include <oxu/runtime/exception.h>

#include "platform/process/os_info.h"

namespace oxu {

result_t GetOsVersionInfo(const OsVersionInfo** info) {
  const platform::OsInfo& system = platform::GetOsInfo();
  static const OsVersionInfo version{system.major, system.minor, system.build};
  if (version.major == 0) return eUnspecified;
  *info = &version;
  return sOk;
}

std::uint32_t GetWindowsVersion() {
  const OsVersionInfo* version;
  const result_t result = GetOsVersionInfo(&version);
  // On failure the pointer was never set, so it must not be read.
  if (Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, "Expression failed");
  }
  // Version 10.0.19045 gives 0x0A004A65.
  return PackOsVersion(*version);
}

}  // namespace oxu
