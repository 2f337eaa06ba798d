#include "dns_client/system/lookup_threads.h"

#include <deque>
#include <mutex>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/sync/thread.h"

namespace dns_client {

using namespace oxu;

namespace {

class LookupThreads {
 public:
  // Never destroyed: an abandoned lookup may end while the process does.
  static LookupThreads& Get() {
    static LookupThreads& threads = *new LookupThreads;
    return threads;
  }

  void Start(std::unique_ptr<Lookup> lookup) {
    const std::lock_guard guard(mutex_);
    if (running_ == kMaxThreads) return waiting_.push_back(std::move(lookup));

    const auto thread = std::make_shared<platform::Thread>();
    const platform::Error error =
        thread->Start([this, thread, lookup = std::move(lookup)]() mutable {
          const LiveObject alive;
          const ModuleThreadScope scope;
          SetCurrentThreadDescription(u"dns lookup");
          Run(*thread, std::move(lookup));
        });
    if (error != platform::kNoError) ThrowOsResult({error});
    ++running_;
  }

 private:
  static constexpr std::size_t kMaxThreads = 64;

  void Run(platform::Thread& self, std::unique_ptr<Lookup> lookup) {
    while (lookup) {
      if (!lookup->IsAbandoned()) lookup->Perform();
      std::unique_ptr<Lookup> next = TakeNextOrRetire();
      // Whoever gets the last answer can wait for the teardowns, and then finds this thread gone.
      if (!next && !lookup->IsAbandoned()) JoinLater(std::move(self));
      lookup->Deliver();
      lookup = std::move(next);
    }
  }

  std::unique_ptr<Lookup> TakeNextOrRetire() {
    const std::lock_guard guard(mutex_);
    if (waiting_.empty()) {
      --running_;
      return nullptr;
    }
    std::unique_ptr<Lookup> next = std::move(waiting_.front());
    waiting_.pop_front();
    return next;
  }

  std::mutex mutex_;
  std::size_t running_ = 0;
  std::deque<std::unique_ptr<Lookup>> waiting_;
};

}  // namespace

void StartLookup(std::unique_ptr<Lookup> lookup) { LookupThreads::Get().Start(std::move(lookup)); }

}  // namespace dns_client
