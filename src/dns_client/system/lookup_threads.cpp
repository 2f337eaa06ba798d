#include "dns_client/system/lookup_threads.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <set>
#include <vector>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/sync/thread.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/process/process_wide.h"

namespace dns_client {

using namespace oxu;

namespace {

class LookupThreads {
 public:
  static LookupThreads& Get() { return platform::ProcessWide<LookupThreads>(); }

  void Start(std::shared_ptr<Lookup> lookup) {
    const std::lock_guard guard(mutex_);
    if (running_.size() >= kMostAwaited) {
      crowded_ = true;  // before it counts: who is abandoned after that will look for waiting ones
      if (!HasRoom()) return waiting_.push_back(std::move(lookup));
    }
    StartThread(lookup);
  }

  void StartWaiting() {
    if (!crowded_) return;  // without the lock, for the caller may be an I/O thread
    // Released without the lock: the end of a lookup may wait for a thread that wants it.
    std::vector<std::shared_ptr<Lookup>> taken;
    const std::lock_guard guard(mutex_);
    while (!waiting_.empty() && HasRoom()) {
      taken.push_back(waiting_.front());
      if (!taken.back()->IsAbandoned()) StartThread(taken.back());
      waiting_.pop_front();
    }
    crowded_ = !waiting_.empty();
  }

 private:
  // Lookups that somebody waits for, and all with those that are stuck and given up. Each may hold
  // a descriptor, of which a process usually has 1,024.
  static constexpr std::size_t kMostAwaited = 256;
  static constexpr std::size_t kMostThreads = 512;

  // These need the lock.
  bool HasRoom() const {
    if (running_.size() < kMostAwaited) return true;
    const auto is_awaited = [](const Lookup* lookup) { return !lookup->IsAbandoned(); };
    return running_.size() < kMostThreads &&
           std::ranges::count_if(running_, is_awaited) < std::ptrdiff_t{kMostAwaited};
  }

  void StartThread(const std::shared_ptr<Lookup>& lookup) {
    const auto running = running_.insert(lookup.get()).first;
    ScopeGuard not_started([&] { running_.erase(running); });
    const auto thread = std::make_shared<platform::Thread>();
    const platform::Error error = thread->Start([this, thread, lookup]() mutable {
      const LiveObject alive;
      const ModuleThreadScope scope;
      SetCurrentThreadDescription(u"dns lookup");
      Run(*thread, std::move(lookup));
    });
    if (error != platform::kNoError) ThrowOsResult({error});
    not_started.Dismiss();
  }

  void Run(platform::Thread& self, std::shared_ptr<Lookup> lookup) {
    while (lookup) {
      if (!lookup->IsAbandoned()) lookup->Perform();
      std::shared_ptr<Lookup> next = TakeNextOrRetire(*lookup);
      // Whoever gets the last answer can wait for the teardowns, and then finds this thread gone.
      if (!next && !lookup->IsAbandoned()) JoinLater(std::move(self));
      lookup->Deliver();
      lookup = std::move(next);
    }
  }

  std::shared_ptr<Lookup> TakeNextOrRetire(Lookup& done) {
    const std::lock_guard guard(mutex_);
    auto place = running_.extract(&done);
    if (waiting_.empty()) return nullptr;
    std::shared_ptr<Lookup> next = std::move(waiting_.front());
    waiting_.pop_front();
    place.value() = next.get();  // without memory, for nobody could be told that there is none
    running_.insert(std::move(place));
    return next;
  }

  std::mutex mutex_;
  std::set<Lookup*> running_;  // one for each thread
  std::deque<std::shared_ptr<Lookup>> waiting_;
  std::atomic<bool> crowded_ = false;  // false only while nobody waits
};

}  // namespace

void StartLookup(std::shared_ptr<Lookup> lookup) { LookupThreads::Get().Start(std::move(lookup)); }

void OnLookupAbandoned() {
  Guarded([] { LookupThreads::Get().StartWaiting(); });  // on a failure they go on waiting
}

}  // namespace dns_client
