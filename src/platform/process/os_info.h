// What the system calls itself. For reports: no feature may be guessed from it.
#pragma once

#include <cstdint>
#include <string>

namespace oxu::platform {

struct OsInfo {
  std::string name;  // "Debian GNU/Linux"
  std::uint32_t major =
      0;  // of the distribution's release, never of the kernel; 0 when it has none
  std::uint32_t minor = 0;
  std::uint32_t build = 0;
  std::string kernel;  // "6.1.0-18-amd64"
};

// Read on the first call and kept. What the system doesn't tell stays empty.
const OsInfo& GetOsInfo();

}  // namespace oxu::platform
