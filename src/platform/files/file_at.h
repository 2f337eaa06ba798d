// Files by their native names in an open folder (AT_FDCWD for the current one), for the sources of
// this folder only.
#pragma once

#include <sys/stat.h>

#include "platform/files/file.h"

namespace oxu::platform {

// With the words of File::Open.
Error OpenFileAt(int folder, const char* name, std::uint32_t access, std::uint32_t disposition,
                 std::uint32_t options, File* opened);

Error ReadFileFacts(int folder, const char* name, FileInformation* information);

Error RenameFileAt(int folder, const char* from, const char* to, Existing existing);

// Whether the name is still that of a file that was opened by it.
bool StillNamed(int folder, const char* name, const struct stat& opened);

}  // namespace oxu::platform
