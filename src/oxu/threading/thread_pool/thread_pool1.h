// The pool whose tasks have priorities. Its threads are those of the locator's thread manager.
#pragma once

#include <atomic>

#include <oxu/runtime/shutdown.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/thread_pool/thread_pool_engine.h"
#include "platform/threads/critical_section.h"

namespace oxu {

// A task is known by its address. When the same one was added more than once, waiting and
// cancelling prefer one that is still queued to the one that runs.
class ThreadPool1 : public ObjectBase,
                    public Implements<IThreadPool1, IThreadPool1Construct, IShutdown>,
                    public ThreadOwner {
 public:
  explicit ThreadPool1(IServiceLocator* locator) : ObjectBase(locator) {}

  // The engine keeps `context_maker` and calls it on the workers' threads, so it has to live until
  // they have ended.
  result_t Init(const ThreadPoolParams* settings, ThreadContextMaker* context_maker) override;
  result_t Construct(const ThreadPoolParams* settings) override;
  result_t GetSettings(ThreadPoolParams* settings) override;
  result_t SetSettings(const ThreadPoolParams* settings) override;

  result_t AddTask(IRunnable* task, std::int32_t priority) override;
  result_t AddUniqueTask(IRunnable* task, std::int32_t priority) override;
  result_t WaitForTask(IRunnable* task) override;
  result_t CancelTask(IRunnable* task) override;
  result_t GetTaskState(IRunnable* task, std::uint32_t* state) override;
  result_t WaitForAllTasks() override;
  result_t CancelAllTasks() override;

  // Cancels nothing: the workers empty the queue before they end, and then it returns. On one of
  // the pool's own threads it is eInvalidState.
  result_t Shutdown() override { return engine_.Stop(); }

 private:
  // kFailed is final, as Init starts from kNew alone.
  enum class State { kNew, kInitialising, kReady, kFailed };

  result_t Start(const ThreadPoolParams* settings, ThreadContextMaker* context_maker);
  result_t Submit(IRunnable* task, ThreadPoolEngine::Demand demand, std::int32_t priority);
  bool IsReady() const { return state_ == State::kReady; }

  // Atomic because the task methods read it without a lock.
  std::atomic<State> state_{State::kNew};
  platform::CriticalSection settings_section_;
  // Only to be touched with settings_section_ held.
  ThreadPoolParams settings_;
  ThreadPoolEngine engine_;
};

}  // namespace oxu
