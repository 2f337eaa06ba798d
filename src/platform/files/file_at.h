// Files by their native names in an open folder (AT_FDCWD for the current one), for the sources of
// this folder only.
#pragma once

#include <unistd.h>

#include <cerrno>

#include "platform/errors/native_error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// Of a name that was not found: whether it is that of a link, or lies on a file system of FUSE.
bool MayBeBack(int folder, const char* name);

// A system call that looks a name up. On file systems of FUSE (sshfs, for instance) there is none
// for a moment while its file is replaced, so it only counts as missing when it stays so.
template <class Call>
int LookUp(int folder, const char* name, Call call) {
  int result = RetryInterrupted(call);
  for (useconds_t pause = 1000; pause < 20'000; pause *= 2) {
    if (result >= 0 || errno != ENOENT || !MayBeBack(folder, name)) break;
    usleep(pause);
    result = RetryInterrupted(call);
  }
  return result;
}

// With the words of File::Open.
Error OpenFileAt(int folder, const char* name, std::uint32_t access, std::uint32_t disposition,
                 std::uint32_t options, File* opened);

Error ReadFileFacts(int folder, const char* name, FileInformation* information);

Error RenameFileAt(int folder, const char* from, const char* to, Existing existing);

}  // namespace oxu::platform
