// Folders that only one user can reach.
#pragma once

#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

// Gives the folder to the user whom the calling thread acts for, and closes it, with all that is in
// it, to everybody else. kAccessDenied when a link stands in its place or on the way: another user
// could have it lead to any folder.
Error MakeFolderPrivate(std::u16string_view path);

}  // namespace oxu::platform
