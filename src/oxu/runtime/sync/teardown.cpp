#include "oxu/runtime/sync/teardown.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <vector>

#include <oxu/runtime/shutdown.h>

#include "oxu/runtime/process/live_objects.h"
#include "oxu/runtime/sync/guards.h"
#include "platform/process/process_wide.h"

namespace oxu {
namespace {

constinit thread_local bool on_module_thread = false;
constinit thread_local bool tearing_down = false;

constexpr std::uint32_t kPatienceAtExit = 5000;  // milliseconds

// Threads that end by themselves. Each is joined when a later one comes, by WaitForTeardowns, or at
// the end of the process.
class EndingThreads {
 public:
  static EndingThreads& Get() {
    EndingThreads& threads = platform::ProcessWide<EndingThreads>();
    static const ScopeGuard exit([] { Get().AwaitAll(nullptr, kPatienceAtExit); });
    return threads;
  }

  // Both raise std::bad_alloc before they have done anything.
  template <class Procedure>
  platform::Error Start(const Procedure& procedure, const IServiceLocator* root) {
    platform::Thread thread;
    const std::lock_guard guard(mutex_);
    MakeRoom();
    const platform::Error error = thread.Start(procedure);
    if (error == platform::kNoError) threads_.push_back({std::move(thread), root});
    return error;
  }
  void Add(platform::Thread&& thread) {
    const std::lock_guard guard(mutex_);
    MakeRoom();
    threads_.push_back({std::move(thread), nullptr});
  }

  // Gives up when a thread takes longer than that.
  void AwaitAll(const IServiceLocator* root, std::uint32_t milliseconds = platform::kForever) {
    if (on_module_thread || tearing_down) return;
    for (;;) {
      std::shared_ptr<platform::Waitable> end;
      {
        const std::lock_guard guard(mutex_);
        JoinEnded();
        const auto awaited = std::ranges::find_if(threads_, [root](const Ending& ending) {
          return !IsThisThread(ending) && (!root || !ending.root || ending.root == root);
        });
        if (awaited == threads_.end()) return;
        end = awaited->thread.end();
      }
      if (!end->Wait(milliseconds)) return;
    }
  }

 private:
  struct Ending {
    platform::Thread thread;
    const IServiceLocator* root;  // of the host whose end waits for it; null when all do
  };

  static bool IsThisThread(const Ending& ending) {
    return ending.thread.id() == platform::CurrentThreadId();
  }

  // These need the lock.
  void JoinEnded() {
    std::erase_if(threads_,
                  [](Ending& ending) { return !IsThisThread(ending) && ending.thread.Join(0); });
  }
  void MakeRoom() {
    JoinEnded();
    threads_.reserve(threads_.size() + 1);
  }

  std::mutex mutex_;
  std::vector<Ending> threads_;
};

// A locator that can be shut down waits for its own. Others may only pass on what a root answers.
const IServiceLocator* AsRoot(IServiceLocator* locator) {
  ObjectPtr<IShutdown> end;
  return locator && Succeeded(QueryInterface(locator, end)) ? locator : nullptr;
}

}  // namespace

void TearDown(void* object, void (*destroy)(void*), IServiceLocator* locator) noexcept {
  if (!on_module_thread) return destroy(object);
  const IServiceLocator* const root = AsRoot(locator);
  const auto teardown = [object, destroy] {
    const LiveObject alive;
    tearing_down = true;
    destroy(object);
  };
  for (;;) {
    try {
      if (EndingThreads::Get().Start(teardown, root) == platform::kNoError) return;
    } catch (const std::bad_alloc&) {
    }
    platform::SleepFor(10);  // until the system has a thread to give
  }
}

ModuleThreadScope::ModuleThreadScope() : outer_(std::exchange(on_module_thread, true)) {}

ModuleThreadScope::~ModuleThreadScope() { on_module_thread = outer_; }

bool OnModuleThread() { return on_module_thread; }

void WaitForTeardowns(const IServiceLocator* root) { EndingThreads::Get().AwaitAll(root); }

void JoinLater(platform::Thread thread) noexcept {
  try {
    EndingThreads::Get().Add(std::move(thread));
  } catch (const std::bad_alloc&) {
    // It runs on unheld, and the module counts it until it ends.
  }
}

}  // namespace oxu
