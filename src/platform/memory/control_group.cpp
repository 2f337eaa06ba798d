#include "platform/memory/control_group.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <limits>
#include <sstream>
#include <string_view>

namespace oxu::platform {
namespace {

constexpr std::uint64_t kNoLimit = std::numeric_limits<std::uint64_t>::max();

bool HasMemory(const std::string& controllers) {
  return ("," + controllers + ",").find(",memory,") != std::string::npos;
}

// The path of the group in the version that has no list of controllers, or in the hierarchy that
// controls memory.
std::string FindGroup(const std::string& process, bool is_second_version) {
  std::ifstream groups(process + "/cgroup");
  std::string number, controllers, path;
  while (std::getline(groups, number, ':') && std::getline(groups, controllers, ':') &&
         std::getline(groups, path)) {
    if (is_second_version ? controllers.empty() : HasMemory(controllers)) return path;
  }
  return {};
}

std::uint64_t ReadLimit(const std::filesystem::path& file) {
  std::uint64_t limit;
  return std::ifstream(file) >> limit ? limit : kNoLimit;  // "max" is none
}

}  // namespace

std::uint64_t GetGroupMemory(const std::string& process) {
  std::uint64_t least = kNoLimit;
  std::ifstream mounts(process + "/mountinfo");
  for (std::string line; std::getline(mounts, line);) {
    std::istringstream fields(line);
    std::string skipped, root, point, type, options;
    fields >> skipped >> skipped >> skipped >> root >> point;
    while (fields >> skipped && skipped != "-") continue;
    fields >> type >> skipped >> options;
    const bool is_second_version = type == "cgroup2";
    if (!is_second_version && (type != "cgroup" || !HasMemory(options))) continue;

    // In a container, the mount may begin with the group itself.
    std::string group = FindGroup(process, is_second_version);
    if (group.starts_with(root)) group.erase(0, root.size());
    const std::filesystem::path top(point);
    std::filesystem::path folder = top / std::filesystem::path(group).relative_path();
    for (;; folder = folder.parent_path()) {
      for (const char* limit : {"memory.max", "memory.high", "memory.limit_in_bytes"}) {
        least = std::min(least, ReadLimit(folder / limit));
      }
      if (folder == top) break;
    }
  }
  return least;
}

}  // namespace oxu::platform
