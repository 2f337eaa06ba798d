// Threads for what runs long. As many as it was made with stay for its lifetime, those that are
// needed beyond them end with their task.
#pragma once

#include <utility>

#include <oxu/runtime/shutdown.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/thread_pool/thread_pool_engine.h"

namespace oxu {

class ThreadProvider : public ObjectBase,
                       public Implements<IThreadProvider, IShutdown>,
                       public ThreadOwner {
 public:
  explicit ThreadProvider(IServiceLocator* locator) : ObjectBase(locator) {}

  // Once, before anything else.
  result_t Init(ObjectPtr<IThreadProvider> threads, std::uint32_t kept, bool wait) {
    engine_.Init(GetServiceLocator(), std::move(threads),
                 {.minimum_threads = kept, .maximum_threads = ThreadPoolEngine::kMost});
    return engine_.StartWorkers(kept, wait);
  }

  result_t Run(IRunnable* runnable) override {
    if (!runnable) return eInvalidArgument;
    return Guarded(
        [&] { return engine_.Submit(PoolTask(runnable), ThreadPoolEngine::Demand::kOwnThread); });
  }

  result_t Shutdown() override { return engine_.Stop(); }

 private:
  ThreadPoolEngine engine_;
};

}  // namespace oxu
