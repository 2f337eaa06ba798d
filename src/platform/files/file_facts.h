// Facts of a file from its native name, for the sources of this folder only.
#pragma once

#include "platform/files/file.h"

namespace oxu::platform {

// `name` is looked up in the open folder `folder` (AT_FDCWD for the current one).
Error ReadFileFacts(int folder, const char* name, FileInformation* information);

}  // namespace oxu::platform
