// The pool that runs its tasks in the order in which they came, and lets their owners wait for
// each.
#pragma once

#include <mutex>

#include <oxu/runtime/shutdown.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/thread_pool/thread_pool_engine.h"
#include "platform/threads/critical_section.h"

namespace oxu {

class ThreadPool2 : public ObjectBase,
                    public Implements<IThreadPool2, IThreadPool2Settings, IShutdown>,
                    public ThreadOwner {
 public:
  explicit ThreadPool2(IServiceLocator* locator) : ObjectBase(locator) {}

  // Once, before anything else. `context_generator` may be null.
  result_t Init(ObjectPtr<IThreadProvider> threads, const ThreadPoolSettings& settings,
                IThreadContextGenerator* context_generator);

  result_t AddTask(IRunnable* task, ITaskHandle** handle) override;
  result_t WaitForAllTasks() override { return engine_.WaitForAllTasks(); }
  result_t CancelAllTasks() override;

  result_t SetSettings(const ThreadPoolSettings* settings) override;
  result_t GetSettings(ThreadPoolSettings* settings) override;

  result_t Shutdown() override { return engine_.Stop(); }

 private:
  struct GeneratedContexts : ThreadContextMaker {
    void* Create() override;
    void Destroy(void* context) override { generator->DestroyContext(context); }
    void Idle(void*) override {}

    ObjectPtr<IThreadContextGenerator> generator;
  };

  GeneratedContexts contexts_;
  platform::CriticalSection settings_section_;
  ThreadPoolSettings settings_;
  ThreadPoolEngine engine_;
};

}  // namespace oxu
