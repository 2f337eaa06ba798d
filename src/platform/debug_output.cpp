#include "platform/debug_output.h"

#include <unistd.h>

#include <fstream>
#include <string>

#include "platform/native_error.h"

namespace oxu::platform {
namespace {

// One may come or go at any time.
bool HasDebugger() {
  std::ifstream status("/proc/self/status");
  for (std::string name; status >> name;) {
    int process;
    if (name == "TracerPid:") return status >> process && process != 0;
  }
  return false;
}

}  // namespace

void WriteDebugOutput(std::string_view text) {
  if (!HasDebugger()) return;
  [[maybe_unused]] const ssize_t written =
      RetryInterrupted([&] { return write(STDERR_FILENO, text.data(), text.size()); });
}

}  // namespace oxu::platform
