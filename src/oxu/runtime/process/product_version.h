// The module's own version.
#pragma once

#include <oxu/runtime/text/basic_string.h>

namespace oxu {

// Numbers joined by points, as the build gives them.
string_t GetThisModuleProductVersion();

}  // namespace oxu
