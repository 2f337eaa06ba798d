#include "platform/debug_output.h"

#include <mutex>
#include <utility>

namespace oxu::platform {
namespace {

constinit std::mutex mutex;
constinit DebugListener current;

}  // namespace

DebugListener SetDebugListener(DebugListener listener) {
  const std::lock_guard guard(mutex);
  return std::exchange(current, listener);
}

void WriteDebugOutput(const char* text) {
  DebugListener listener;
  {
    const std::lock_guard guard(mutex);
    listener = current;
  }
  if (listener.hear) listener.hear(listener.context, text);
}

}  // namespace oxu::platform
