// Telling whether a file of the system's resolver has changed since it was read.
#pragma once

#include <cstdint>
#include <string_view>

namespace oxu::platform {

// Another one when the file has been written to, and when another file has taken its place. Who
// sets the time back escapes it.
struct FileState {
  std::uint64_t device = 0;
  std::uint64_t number = 0;
  std::uint64_t size = 0;
  std::int64_t written_ns = 0;

  bool operator==(const FileState&) const = default;
};

// Follows links. All zero for a file that isn't there.
FileState GetFileState(std::u16string_view path);

}  // namespace oxu::platform
