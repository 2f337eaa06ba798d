#include "oxu/threading/thread_pool/system_threads.h"

#include <atomic>
#include <memory>
#include <utility>

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu {

// A thread that will hand over itself.
struct SystemThreads::Running {
  Thread thread;
  std::atomic<bool> held{false};
};

result_t SystemThreads::Run(IRunnable* runnable) {
  {
    const std::lock_guard guard(mutex_);
    ++running_;
  }
  const result_t result = Guarded([&] {
    const auto self = std::make_shared<Running>();
    self->thread = Thread([this, self, task = ObjectPtr(runnable)]() mutable {
      const ScopeGuard end([&] {  // also when the task ends the thread by itself
        task.reset();
        self->held.wait(false);
        OnEnd(std::move(self->thread));
      });
      task->Run(nullptr);
    });
    self->held = true;
    self->held.notify_one();
  });
  if (Failed(result)) OnEnd({});
  return result;
}

void SystemThreads::OnEnd(Thread thread) {
  {
    const std::lock_guard guard(mutex_);
    std::swap(thread, last_);
  }
  thread.Join();
  const std::lock_guard guard(mutex_);
  --running_;
  ended_.notify_all();
}

void SystemThreads::Join() {
  std::unique_lock lock(mutex_);
  ended_.wait(lock, [&] { return running_ == 0; });
  last_.Join();  // with the lock, which that thread needs no more: others who join have to wait
}

}  // namespace oxu
