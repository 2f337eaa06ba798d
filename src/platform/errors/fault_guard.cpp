#include "platform/errors/fault_guard.h"

#include <signal.h>
#include <ucontext.h>

namespace oxu::platform {

[[gnu::tls_model("initial-exec")]] constinit thread_local FaultGuard* current_fault_guard = nullptr;

namespace {

struct sigaction former_bus_action;
struct sigaction former_segmentation_action;

struct sigaction& FormerAction(int signal) {
  return signal == SIGBUS ? former_bus_action : former_segmentation_action;
}

void OnFault(int signal, siginfo_t* info, void* context) {
  const auto address = reinterpret_cast<std::uintptr_t>(info->si_addr);
  const bool is_fault = info->si_code > 0;
  FaultGuard* const guard = current_fault_guard;
  if (is_fault && guard && address >= guard->begin && address < guard->end) {
    // The jump leaves the handler without its end, which would give the thread its signals back.
    pthread_sigmask(SIG_SETMASK, &static_cast<ucontext_t*>(context)->uc_sigmask, nullptr);
    siglongjmp(guard->resume, signal);
  }
  const struct sigaction& former = FormerAction(signal);
  if (former.sa_handler == SIG_DFL || former.sa_handler == SIG_IGN) {
    sigaction(signal, &former, nullptr);
    if (!is_fault) raise(signal);  // a fault comes again by itself
  } else if (former.sa_flags & SA_SIGINFO) {
    former.sa_sigaction(signal, info, context);
  } else {
    former.sa_handler(signal);
  }
}

// No static that is made here: it would stay half made in a process that is forked meanwhile, for
// which the system lets this call wait. Who comes while another thread is at it needs the handler
// just as soon, and installs it too.
void Handle(int signal) {
  static constinit std::atomic<bool> is_handled[NSIG]{};
  if (is_handled[signal]) return;
  struct sigaction action {}, former {};
  action.sa_sigaction = OnFault;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  sigaction(signal, &action, &former);
  if (former.sa_sigaction != OnFault) FormerAction(signal) = former;
  is_handled[signal] = true;
}

}  // namespace

void HandleBusErrors() { Handle(SIGBUS); }
void HandleSegmentationFaults() { Handle(SIGSEGV); }

}  // namespace oxu::platform
