// Files for keys.
#pragma once

#include <string>

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// Where the process's user keeps the data of programs; the folder may be missing still.
// kPathNotFound for a user without a home.
Error UserDataFolder(std::u16string* path);

// kAccessDenied for a file that is no place for a secret: it isn't the process's user's nor root's,
// others than its owner and group can read it, or others than its owner can change it.
Error CheckSecrecy(const File& file);

}  // namespace oxu::platform
