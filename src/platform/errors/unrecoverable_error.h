// The last words of a process that can't go on.
#pragma once

#include <cstdint>

namespace oxu::platform {

// Told of an error that a component can't recover from: its code and a constant text. True lets the
// process go on, false ends it.
using UnrecoverableErrorHook = bool (*)(std::uint32_t code, const char* text);

// One hook for the process, called on the failing thread. Null brings back the first one, which
// writes code and text to standard error and ends the process. Answers the former hook.
UnrecoverableErrorHook SetUnrecoverableErrorHook(UnrecoverableErrorHook hook);

// Calls the hook. Returns only when that lets the process go on; else the process aborts.
void SignalUnrecoverableError(std::uint32_t code, const char* text);

}  // namespace oxu::platform
