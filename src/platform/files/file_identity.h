// Which file a path leads to.
#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// The same for all names of one file, for as long as it exists or is open.
struct FileIdentity {
  std::uint64_t device = 0;
  std::uint64_t number = 0;

  auto operator<=>(const FileIdentity&) const = default;
};

// Follows links, and doesn't open the file.
Error GetFileIdentity(std::u16string_view path, FileIdentity* identity);
Error GetFileIdentity(const File& file, FileIdentity* identity);

}  // namespace oxu::platform
