/*
 * Device and inode number reveal a file that took another's place, size and modification time one
 * that was written to. Any failure of the path's conversion or of stat gives the all-zero state.
 */
#include "platform/resolver/file_state.h"

#include <sys/stat.h>

#include <string>

#include "platform/files/path.h"

namespace oxu::platform {

FileState GetFileState(std::u16string_view path) {
  std::string native;
  struct stat status;
  if (NativePath(path, &native) != kNoError || stat(native.c_str(), &status) != 0) return {};
  return {status.st_dev, status.st_ino, static_cast<std::uint64_t>(status.st_size),
          status.st_mtim.tv_sec * std::int64_t{1'000'000'000} + status.st_mtim.tv_nsec};
}

}  // namespace oxu::platform
