// Files that the file system keeps compressed.
#pragma once

#include "platform/files/file.h"

namespace oxu::platform {

// Asks for it, or for the contrary. Most file systems can't, and leave the file as it is.
void RequestCompression(const File& file, bool compressed);

}  // namespace oxu::platform
