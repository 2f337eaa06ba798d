// The control groups of the process, which may give it less memory than the machine has.
#pragma once

#include <cstdint>
#include <string>

namespace oxu::platform {

// The least limit of the group and those above it, of either version: also one from which on the
// system only slows the process down. The greatest number when there is none. `process` is its
// folder in /proc.
std::uint64_t GetGroupMemory(const std::string& process = "/proc/self");

}  // namespace oxu::platform
