/*
 * Takes the kernel's facts from uname, then lets the distribution's os-release file add its own.
 * The release is split into numbers only after the last line, when VERSION_ID is known.
 * ProcessWide keeps the result for later calls, and a forked process reads it anew.
 */
#include "platform/process/os_info.h"

#include <sys/utsname.h>

#include <charconv>
#include <fstream>
#include <string_view>

#include "platform/process/process_wide.h"

namespace oxu::platform {
namespace {

// The value of a line of the form NAME="value", without its quotes.
std::string_view Unquoted(std::string_view value) {
  // Without the check of the size, a lone quote would match itself as both ends.
  if (value.size() >= 2 && (value.front() == '"' || value.front() == '\'') &&
      value.back() == value.front()) {
    return value.substr(1, value.size() - 2);
  }
  return value;
}

void ReadVersion(std::string_view text, OsInfo& info) {
  const char* at = text.data();
  const char* const end = at + text.size();
  // "22.04" sets major to 22 and minor to 4, then ends with build still 0. A text that starts with
  // no digit leaves all three at 0.
  for (std::uint32_t* part : {&info.major, &info.minor, &info.build}) {
    const auto [after, error] = std::from_chars(at, end, *part);
    if (error != std::errc() || after == end || *after != '.') return;
    at = after + 1;
  }
}

OsInfo ReadOsInfo() {
  OsInfo info;
  utsname kernel{};
  uname(&kernel);
  // The kernel's name stands in until a NAME line replaces it.
  info.name = info.kernel_name = kernel.sysname;
  info.processor = kernel.machine;
  info.kernel = kernel.release;

  std::ifstream release("/etc/os-release");
  // Tried only when the first file can't be opened; the two are never merged.
  if (!release) release.open("/usr/lib/os-release");
  for (std::string line; std::getline(release, line);) {
    const std::string_view text = line;
    const std::size_t sign = text.find('=');
    if (sign == text.npos) continue;
    const std::string_view key = text.substr(0, sign);
    const std::string_view value = Unquoted(text.substr(sign + 1));
    if (key == "NAME") info.name = value;
    if (key == "VERSION_ID") info.version = value;
    if (key == "VARIANT") info.variant = value;
  }
  ReadVersion(info.version, info);
  return info;
}

}  // namespace

const OsInfo& GetOsInfo() {
  struct Known {
    const OsInfo info = ReadOsInfo();
  };
  return ProcessWide<Known>().info;
}

}  // namespace oxu::platform
