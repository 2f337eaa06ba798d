// The names whose addresses the system knows without a name server.
#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include <oxu/runtime/value/ip_address.h>

#include "platform/resolver/file_state.h"

namespace oxu::platform {

// "localhost" and all names below it stand for this machine, and no server may be asked for them
// (RFC 6761).
bool IsLocalhost(std::string_view name);

// What to ask the system for in place of the name, since it would ask a server for what the hosts file
// lacks: "localhost" for a name below it, and nothing, which is this machine too, for "localhost".
std::string_view NameToAskSystemFor(std::string_view name);

// The file that gives addresses to names. It is read again when it has changed. Any thread may use
// it.
class HostsFile {
 public:
  // The system's, which is shared by all.
  static HostsFile& Get();

  explicit HostsFile(std::u16string_view path) : path_(path) {}

  // In the file's order; none for a name that it doesn't have. While it can't be read, what it said
  // before counts.
  std::vector<ip_t> Find(std::string_view name);

 private:
  void Parse(std::string_view content);

  const std::u16string path_;
  std::mutex mutex_;
  FileState state_;
  std::unordered_map<std::string, std::vector<ip_t>> addresses_;  // by name, in small letters
};

}  // namespace oxu::platform
