// The one place where paths meet the system.
//
// Inside, a path is UTF-16 text in which "/" and "\" both separate. The system takes bytes, and any
// bytes but NUL and "/" may stand in a file name. Bytes that are no UTF-8, and a "\" inside a name,
// come in as the lone surrogates U+DC80 to U+DCFF and U+DC5C, and go out as the same bytes: every
// file can be listed and opened, and no name found in a folder can lead out of it.
#pragma once

#include <string>
#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

// For this folder and for libraries that open files by themselves. kInvalidName for a text with a
// NUL, kPathNotFound for an empty one.
Error NativePath(std::u16string_view path, std::string* native);

std::u16string WidePath(std::string_view native);

}  // namespace oxu::platform
