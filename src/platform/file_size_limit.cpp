/*
 * Blocks SIGXFSZ for the calling thread and discards what came of it before the former mask
 * returns.
 */
#include "platform/file_size_limit.h"

#include <pthread.h>

namespace oxu::platform {
namespace {

sigset_t FileSizeSignal() {
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, SIGXFSZ);
  return set;
}

}  // namespace

FileSizeSignalHeld::FileSizeSignalHeld() {
  const sigset_t held = FileSizeSignal();
  pthread_sigmask(SIG_BLOCK, &held, &former_);
}

FileSizeSignalHeld::~FileSizeSignalHeld() {
  if (sigismember(&former_, SIGXFSZ)) return;  // someone further out holds it
  const sigset_t held = FileSizeSignal();
  constexpr timespec kNoWait{};
  // Taken while still blocked: after the mask is restored, it would be delivered and could end the
  // process.
  while (sigtimedwait(&held, nullptr, &kNoWait) > 0) {
  }
  pthread_sigmask(SIG_SETMASK, &former_, nullptr);
}

}  // namespace oxu::platform
