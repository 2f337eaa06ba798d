#include "platform/accounts/stand_in.h"

#include <sched.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <cstddef>
#include <memory>

#include "platform/errors/native_error.h"
#include "platform/threads/thread.h"

namespace oxu::platform {
namespace {

struct Work {
  void (*work)(void*);
  void* argument;
};

}  // namespace

int RunInStandIn(void (*work)(void*), void* argument) {
  constexpr std::size_t kStackSize = (1 << 20) / sizeof(std::max_align_t);
  const std::unique_ptr<std::max_align_t[]> stack(new std::max_align_t[kStackSize]);
  const auto run = [](void* given) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // or it would keep the files of an ended process open
    const auto& own = *static_cast<const Work*>(given);
    own.work(own.argument);
    return 0;
  };
  Work given{work, argument};
  // The thread that has the child can take no signals until it ends, but its caller can. The child
  // doesn't either: the host's handlers are not for it.
  int failure = 0;
  Thread parent;
  const Error error = parent.Start([&] {
    const pid_t child =
        clone(run, stack.get() + kStackSize, CLONE_VM | CLONE_VFORK | CLONE_FILES, &given);
    if (child < 0) failure = errno;
    if (child >= 0) RetryInterrupted([&] { return waitpid(child, nullptr, __WALL); });
  });
  if (error) return EAGAIN;
  parent.Join();
  return failure;
}

}  // namespace oxu::platform
