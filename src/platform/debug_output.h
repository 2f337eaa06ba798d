// Text for a debugger that listens to the process.
#pragma once

namespace oxu::platform {

struct DebugListener {
  void (*hear)(void* context, const char* text) = nullptr;  // called on any thread, also at once
  void* context = nullptr;
};

// One for the process; there is none at first. Answers the former one, which may still be hearing a
// text.
DebugListener SetDebugListener(DebugListener listener);

// Does nothing when nobody listens.
void WriteDebugOutput(const char* text);

}  // namespace oxu::platform
