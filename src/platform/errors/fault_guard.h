// Memory faults that are errors, not the end of the process.
//
// The module has one handler for them. It takes only the faults of a thread that is just inside a
// guard; all other signals are left to whoever handled them before.
#pragma once

#include <setjmp.h>

#include <atomic>
#include <cstdint>

namespace oxu::platform {

// Install the handler, once: for memory of a mapped file that can't be reached (SIGBUS), and for
// addresses where there is no memory (SIGSEGV).
void HandleBusErrors();
void HandleSegmentationFaults();

struct FaultGuard {
  sigjmp_buf resume;
  std::uintptr_t begin;
  std::uintptr_t end;
  FaultGuard* outer;
};

// The signal handler reads it, where a thread's variables must not be allocated first.
[[gnu::tls_model("initial-exec")]] extern constinit thread_local FaultGuard* current_fault_guard;

// Runs `call` and answers 0, or the number of the signal when it faults at an address from `begin`
// to `end`. It is then abandoned where it stood: no destructor runs and no lock is left.
template <class Call>
int CatchFaults(const Call& call, std::uintptr_t begin = 0, std::uintptr_t end = UINTPTR_MAX) {
  FaultGuard guard;
  guard.begin = begin;
  guard.end = end;
  guard.outer = current_fault_guard;
  if (const int signal = sigsetjmp(guard.resume, 0)) {
    current_fault_guard = guard.outer;
    return signal;
  }
  current_fault_guard = &guard;
  std::atomic_signal_fence(std::memory_order_seq_cst);
  call();
  std::atomic_signal_fence(std::memory_order_seq_cst);
  current_fault_guard = guard.outer;
  return 0;
}

}  // namespace oxu::platform
