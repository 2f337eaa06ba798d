// Folders that only one user can reach.
#pragma once

#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

// Gives the folder to the user whom the calling thread acts for, and closes it, with all that is in
// it, to everybody else. kPathNotFound when a link stands in its place, which could lead to any
// folder. Links on the way are followed: homes may lie behind one.
Error MakeFolderPrivate(std::u16string_view path);

}  // namespace oxu::platform
