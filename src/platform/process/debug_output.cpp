/*
 * Writes to standard error only while /proc/self/status names a tracer, which is looked up anew
 * for each text.
 */
#include "platform/process/debug_output.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"
#include "platform/files/file.h"

namespace oxu::platform {
namespace {

// One may come or go at any time.
bool HasDebugger() {
  File status(open("/proc/self/status", O_RDONLY | O_CLOEXEC));
  char buffer[4096];
  std::size_t size = 0;
  if (!status.is_open() || status.Read(buffer, sizeof buffer, &size)) return false;
  const std::string_view facts(buffer, size);
  // The leading line break ties the match to the start of a line. A tracer's id never starts with
  // 0, so "812" counts as a debugger and "0" as none.
  constexpr std::string_view kDebugger = "\nTracerPid:\t";
  const std::size_t found = facts.find(kDebugger);
  return found != facts.npos && !facts.substr(found + kDebugger.size()).starts_with('0');
}

}  // namespace

void WriteDebugOutput(std::string_view text) {
  if (!HasDebugger()) return;
  const WriteSignalsHeld held;
  // Tried again only when interrupted: a partial or failed write is dropped, as the caller gets no
  // result.
  [[maybe_unused]] const ssize_t written =
      RetryInterrupted([&] { return write(STDERR_FILENO, text.data(), text.size()); });
}

}  // namespace oxu::platform
