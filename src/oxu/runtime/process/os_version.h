// The system's version, for reports. What the system can do is asked of the functions that do it,
// never guessed from a version.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>

namespace oxu {

struct OsVersionInfo {
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  std::uint32_t build = 0;
};

// The release of the distribution, not of its kernel. eUnspecified for one without releases.
result_t GetOsVersionInfo(const OsVersionInfo** info);

// The version in one number that orders like it: major and minor in the two upper bytes; of a major
// version 10, which is told apart by builds, also the build in the lower half.
constexpr std::uint32_t PackOsVersion(const OsVersionInfo& version) {
  const std::uint32_t packed = (version.major * 256 + version.minor) * 65536;
  return version.major == 10 ? packed | version.build : packed;
}

// The packed version of this system. Raises CheckResultFailedException when there is none.
std::uint32_t GetWindowsVersion();

// Whether the system lacks what version 6.0 brought; this one never does.
constexpr bool IsPreVista() { return false; }

namespace wow64 {

// 1: the process is of the system's own word size.
constexpr result_t IsNativeProcess() { return 1; }

}  // namespace wow64

}  // namespace oxu
