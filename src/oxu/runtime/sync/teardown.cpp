#include "oxu/runtime/sync/teardown.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <new>
#include <vector>

#include <oxu/runtime/shutdown.h>

#include "oxu/runtime/process/live_objects.h"
#include "platform/process/process_wide.h"

namespace oxu {
namespace {

constexpr std::uint32_t kPatienceAtExit = 5000;  // milliseconds

// That dies on another thread.
struct Owner {
  void* object;
  void (*destroy)(void*);
  const IServiceLocator* root;  // of the host whose end waits for it; null when all do
  LiveObject alive = {};
};

// Threads that end by themselves. Each is joined when a later one comes, by WaitForTeardowns, or at
// the end of the process.
class EndingThreads {
 public:
  static EndingThreads& Get() { return platform::ProcessWide<EndingThreads>(); }
  EndingThreads() {
    std::atexit([] { Get().AwaitAll(nullptr, kPatienceAtExit); });
  }

  // Both raise std::bad_alloc before they have done anything.
  void Add(std::shared_ptr<const Owner> owner) {
    const std::lock_guard guard(mutex_);
    waiting_.push_back(std::move(owner));
  }
  void Add(platform::Thread&& thread) {
    const std::lock_guard guard(mutex_);
    MakeRoom();
    threads_.push_back({std::move(thread), nullptr});
  }

  // Gives the owners their threads. False when the system has too few.
  bool StartWaiting() noexcept try {
    const std::lock_guard guard(mutex_);
    for (; !waiting_.empty(); waiting_.pop_back()) {
      MakeRoom();
      platform::Thread thread;
      const auto die = [owner = waiting_.back()] { owner->destroy(owner->object); };
      if (thread.Start(die) != platform::kNoError) return false;
      threads_.push_back({std::move(thread), waiting_.back()->root});
    }
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }

  // Gives up when a thread takes longer than that.
  void AwaitAll(const IServiceLocator* root, std::uint32_t milliseconds = platform::kForever) {
    if (platform::ThisThread().is_own || OnModuleThread()) return;
    while (!StartWaiting() && milliseconds == platform::kForever) {
      const std::shared_ptr<const Owner> owner = TakeWaiting(root);
      if (!owner) break;
      owner->destroy(owner->object);
    }
    for (;;) {
      std::shared_ptr<platform::Waitable> end;
      {
        const std::lock_guard guard(mutex_);
        JoinEnded();
        const auto awaited = std::ranges::find_if(
            threads_, [root](const Ending& ending) { return Concerns(ending.root, root); });
        if (awaited == threads_.end()) return;
        end = awaited->thread.end();
      }
      if (!end->Wait(milliseconds)) return;
    }
  }

 private:
  struct Ending {
    platform::Thread thread;
    const IServiceLocator* root;  // as of its owner
  };

  static bool Concerns(const IServiceLocator* own, const IServiceLocator* ending) {
    return !ending || !own || own == ending;
  }
  std::shared_ptr<const Owner> TakeWaiting(const IServiceLocator* root) {
    const std::lock_guard guard(mutex_);
    const auto found = std::ranges::find_if(
        waiting_, [root](const auto& owner) { return Concerns(owner->root, root); });
    if (found == waiting_.end()) return nullptr;
    const std::shared_ptr<const Owner> owner = std::move(*found);
    waiting_.erase(found);
    return owner;
  }

  // These need the lock.
  void JoinEnded() {
    std::erase_if(threads_, [](Ending& ending) {
      return ending.thread.id() != platform::CurrentThreadId() && ending.thread.Join(0);
    });
  }
  void MakeRoom() {
    JoinEnded();
    threads_.reserve(threads_.size() + 1);
  }

  std::mutex mutex_;
  std::vector<Ending> threads_;
  std::vector<std::shared_ptr<const Owner>> waiting_;  // for a thread
};

// A locator that can be shut down waits for its own. Others may only pass on what a root answers.
const IServiceLocator* AsRoot(IServiceLocator* locator) {
  ObjectPtr<IShutdown> end;
  return locator && Succeeded(QueryInterface(locator, end)) ? locator : nullptr;
}

}  // namespace

void TearDown(void* object, void (*destroy)(void*), IServiceLocator* locator) noexcept {
  if (!OnModuleThread()) return destroy(object);
  EndingThreads& threads = EndingThreads::Get();
  for (;;) {
    try {
      threads.Add(std::shared_ptr<const Owner>(new Owner{object, destroy, AsRoot(locator)}));
      break;
    } catch (const std::bad_alloc&) {
      platform::SleepFor(10);
    }
  }
  // The system may have a thread in a moment, but perhaps only when this one has ended. Then the
  // next teardown sees to this one too, or whoever waits for all.
  for (int attempt = 0; attempt < 100 && !threads.StartWaiting(); ++attempt) {
    platform::SleepFor(10);
  }
}

ModuleThreadScope::ModuleThreadScope()
    : outer_(std::exchange(platform::ThisThread().in_module, true)) {}

// In a process that was forked meanwhile, the thread is none of the module's any more.
ModuleThreadScope::~ModuleThreadScope() { platform::ThisThread().in_module &= outer_; }

bool OnModuleThread() { return platform::ThisThread().in_module; }

void WaitForTeardowns(const IServiceLocator* root) { EndingThreads::Get().AwaitAll(root); }

void JoinLater(platform::Thread thread) noexcept {
  try {
    EndingThreads::Get().Add(std::move(thread));
  } catch (const std::bad_alloc&) {
    // It runs on unheld, and the module counts it until it ends.
  }
}

}  // namespace oxu
