// Files that are read and written as a whole.
#pragma once

#include <string>
#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

Error ReadWholeFile(std::u16string_view path, std::string* content);

// Makes a file with this content, or replaces the one that is there and keeps its permissions. At
// every moment, and after a crash of the system too, the path names the old file or the new one.
// Links are followed, and a file that can't be written is left alone.
Error ReplaceFile(std::u16string_view path, std::string_view content);

}  // namespace oxu::platform
