// Where the module itself lies.
#pragma once

#include <string>

#include "platform/errors/error.h"

namespace oxu::platform {

// The full path of the folder from which the library, or the program, that holds this code was
// loaded.
Error OwnLibraryFolder(std::u16string* folder);

}  // namespace oxu::platform
