// Text for who debugs the process.
#pragma once

#include <string_view>

namespace oxu::platform {

// Goes to the standard error, which a debugger shows as the program's. Does nothing while the
// process runs without a debugger.
void WriteDebugOutput(std::string_view text);

}  // namespace oxu::platform
