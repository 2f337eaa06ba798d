#include "oxu/runtime/sync/teardown.h"

#include <mutex>
#include <new>
#include <vector>

#include "oxu/runtime/process/live_objects.h"

namespace oxu {
namespace {

constinit thread_local bool on_module_thread = false;
constinit thread_local bool tearing_down = false;

// Threads that end by themselves. Each is joined when a later one comes, by WaitForTeardowns, or at
// the end of the process.
class EndingThreads {
 public:
  static EndingThreads& Get() {
    static EndingThreads threads;
    return threads;
  }

  ~EndingThreads() { JoinAll(); }

  // Both raise std::bad_alloc before they have done anything.
  template <class Procedure>
  platform::Error Start(const Procedure& procedure) {
    platform::Thread thread;
    const std::lock_guard guard(mutex_);
    MakeRoom();
    const platform::Error error = thread.Start(procedure);
    if (error == platform::kNoError) threads_.push_back(std::move(thread));
    return error;
  }
  void Add(platform::Thread&& thread) {
    const std::lock_guard guard(mutex_);
    MakeRoom();
    threads_.push_back(std::move(thread));
  }

  void JoinAll() {
    if (on_module_thread || tearing_down) return;
    for (;;) {
      std::vector<platform::Thread> threads;
      {
        const std::lock_guard guard(mutex_);
        threads.swap(threads_);
      }
      if (threads.empty()) return;
      for (platform::Thread& thread : threads) thread.Join();
    }
  }

 private:
  void MakeRoom() {
    std::erase_if(threads_, [](platform::Thread& thread) {
      return thread.id() != platform::CurrentThreadId() && thread.Join(0);
    });
    threads_.reserve(threads_.size() + 1);
  }

  std::mutex mutex_;
  std::vector<platform::Thread> threads_;
};

}  // namespace

void TearDown(void* object, void (*destroy)(void*)) noexcept {
  if (!on_module_thread) return destroy(object);
  const auto teardown = [object, destroy] {
    const LiveObject alive;
    tearing_down = true;
    destroy(object);
  };
  for (;;) {
    try {
      if (EndingThreads::Get().Start(teardown) == platform::kNoError) return;
    } catch (const std::bad_alloc&) {
    }
    platform::SleepFor(10);  // until the system has a thread to give
  }
}

ModuleThreadScope::ModuleThreadScope() : outer_(std::exchange(on_module_thread, true)) {}

ModuleThreadScope::~ModuleThreadScope() { on_module_thread = outer_; }

bool OnModuleThread() { return on_module_thread; }

void WaitForTeardowns() { EndingThreads::Get().JoinAll(); }

void JoinLater(platform::Thread thread) noexcept {
  try {
    EndingThreads::Get().Add(std::move(thread));
  } catch (const std::bad_alloc&) {
    // It runs on unheld, and the module counts it until it ends.
  }
}

}  // namespace oxu
