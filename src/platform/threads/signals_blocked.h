// Keeping a thread from being interrupted.
#pragma once

#include <signal.h>

#include <initializer_list>

namespace oxu::platform {

// While it lives, the thread gets none of the signals that the system sends to any thread of the
// process, save for those in `kept`; those that tell of a fault of this very thread stay.
class SignalsBlocked {
 public:
  explicit SignalsBlocked(std::initializer_list<int> kept = {}) {
    sigset_t blocked;
    sigfillset(&blocked);
    for (const int own : {SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP}) {
      sigdelset(&blocked, own);
    }
    for (const int signal : kept) sigdelset(&blocked, signal);
    pthread_sigmask(SIG_BLOCK, &blocked, &former_);
  }
  SignalsBlocked(const SignalsBlocked&) = delete;
  SignalsBlocked& operator=(const SignalsBlocked&) = delete;
  ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &former_, nullptr); }

 private:
  sigset_t former_;
};

}  // namespace oxu::platform
