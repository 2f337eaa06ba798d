/*
 * Keeps the process's one hook in an atomic pointer that is never null, so that it can be called
 * without a check, and aborts when the hook answers false.
 */
#include "platform/errors/unrecoverable_error.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

namespace oxu::platform {
namespace {

bool ReportAndEnd(std::uint32_t code, const char* text) {
  std::fprintf(stderr, "Unrecoverable error 0x%08x: %s\n", code, text);
  return false;
}

constinit std::atomic<UnrecoverableErrorHook> current_hook{ReportAndEnd};

}  // namespace

UnrecoverableErrorHook SetUnrecoverableErrorHook(UnrecoverableErrorHook hook) {
  return current_hook.exchange(hook ? hook : ReportAndEnd);
}

void SignalUnrecoverableError(std::uint32_t code, const char* text) {
  if (!current_hook.load()(code, text)) std::abort();
}

}  // namespace oxu::platform
