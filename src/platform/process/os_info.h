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
  std::string version;      // the release as it is written: "22.04"
  std::string variant;      // "Server Edition"
  std::string kernel_name;  // "Linux"
  std::string kernel;       // "6.1.0-18-amd64"
  std::string processor;    // "x86_64"
};

// Read on the first call and kept. What the system doesn't tell stays empty.
const OsInfo& GetOsInfo();

}  // namespace oxu::platform
