/*
 * Blocks the signals for the calling thread, and at the end takes those that came meanwhile before
 * the former mask returns.
 */
#include "platform/errors/write_signals.h"

#include <pthread.h>

namespace oxu::platform {
namespace {

constexpr int kWriteSignals[] = {SIGXFSZ, SIGPIPE};

}  // namespace

WriteSignalsHeld::WriteSignalsHeld() {
  sigset_t held;
  sigemptyset(&held);
  for (const int signal : kWriteSignals) sigaddset(&held, signal);
  pthread_sigmask(SIG_BLOCK, &held, &former_);
}

WriteSignalsHeld::~WriteSignalsHeld() {
  sigset_t raised;
  sigemptyset(&raised);
  for (const int signal : kWriteSignals) {
    if (!sigismember(&former_, signal)) sigaddset(&raised, signal);  // else held further out, too
  }
  constexpr timespec kNoWait{};
  // Must come before the mask is restored, or a signal still pending would be delivered then.
  while (sigtimedwait(&raised, nullptr, &kNoWait) > 0) {
  }
  pthread_sigmask(SIG_SETMASK, &former_, nullptr);
}

}  // namespace oxu::platform
