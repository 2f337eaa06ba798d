#include "oxu/threading/timer/task_runs.h"

#include <new>
#include <utility>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "platform/threads/thread.h"

namespace oxu {

class TaskRuns::PoolTask : public Implements<IRunnable> {
 public:
  PoolTask(std::shared_ptr<TaskRuns> runs, const IRunnable* task, std::uint64_t number)
      : runs_(std::move(runs)), task_(task), number_(number) {}
  // The pool may drop its tasks.
  ~PoolTask() {
    if (runs_) RunOnce([](IRunnable*) { return sOk; });
  }

  result_t Run(void* context) override {
    return RunOnce([context](IRunnable* task) { return task->Run(context); });
  }

 private:
  // The run is over when nothing here holds the task any more.
  template <class Function>
  result_t RunOnce(Function function) {
    const std::shared_ptr<TaskRuns> runs = std::move(runs_);
    ObjectPtr<IRunnable> task = runs->Claim(task_, number_);
    if (!task) return sOk;
    const ScopeGuard finish([&] {
      task.reset();
      runs->Finish(task_);
    });
    return function(task.get());
  }

  std::shared_ptr<TaskRuns> runs_;
  const IRunnable* const task_;
  const std::uint64_t number_;
};

ObjectPtr<IRunnable> TaskRuns::Begin(ObjectPtr<IRunnable>& task, bool last) {
  const std::lock_guard guard(mutex_);
  const auto found = runs_.find(task.get());
  if (found == runs_.end()) return Make(task);
  if (last) found->second.again = std::move(task);
  return nullptr;
}

// Puts a new run in the place of the former one, if any. Null, and no run at all, when there is no
// memory.
ObjectPtr<IRunnable> TaskRuns::Make(ObjectPtr<IRunnable>& task) {
  try {
    Run& run = runs_[task.get()];
    const std::uint64_t number = ++last_number_;
    auto made = Object<PoolTask>::New(shared_from_this(), task.get(), number);
    run.number = number;
    run.task = std::move(task);
    run.thread = 0;
    return made;
  } catch (const std::bad_alloc&) {
    runs_.erase(task.get());
    Trace(tracer_, kTraceError) << "Cannot create timer task wrapper, possibly memory exhausted";
    return nullptr;
  }
}

void TaskRuns::Submit(const IRunnable* task, const ObjectPtr<IRunnable>& run) {
  // The run may be over before this returns, so Stop waits for it too. A reference of its own could
  // be the pool's last, and the pool's threads would then outlive Stop.
  IThreadPool1* pool;
  {
    const std::lock_guard guard(mutex_);
    pool = pool_.get();
    if (!pool) return;  // cancelled, too
    ++submitting_;
  }
  const ScopeGuard submitted([this] {
    const std::lock_guard guard(mutex_);
    --submitting_;
    if (stopping_) over_.notify_all();
  });
  constexpr std::int32_t kPriority = 0;
  const result_t result = pool->AddTask(run.get(), kPriority);
  if (Succeeded(result)) return;
  Trace(tracer_, kTraceError) << "Cannot start timer task " << IdOf(task)
                              << ": err=" << ResultCodeWithText{result};
}

// Null when the run was cancelled.
ObjectPtr<IRunnable> TaskRuns::Claim(const IRunnable* task, std::uint64_t number) {
  const std::lock_guard guard(mutex_);
  const auto found = runs_.find(task);
  if (found == runs_.end() || found->second.number != number) return nullptr;
  found->second.thread = platform::CurrentThreadId();
  return std::move(found->second.task);
}

void TaskRuns::Finish(const IRunnable* task) {
  ObjectPtr<IRunnable> again;
  ObjectPtr<IRunnable> next;
  {
    const std::lock_guard guard(mutex_);
    const auto found = runs_.find(task);
    again = std::move(found->second.again);
    if (again && !stopping_) {
      next = Make(again);
    } else {
      runs_.erase(found);
    }
    over_.notify_all();
  }
  if (!next) return;
  Trace(tracer_, kTraceDebug) << "Add missed timer task to threadpool " << IdOf(task);
  Submit(task, next);
}

std::optional<result_t> TaskRuns::Cancel(const IRunnable* task) {
  std::uint64_t number;
  std::uint32_t thread;
  {
    ObjectPtr<IRunnable> queued;  // may die, and then outside the lock
    ObjectPtr<IRunnable> again;
    const std::lock_guard guard(mutex_);
    const auto found = runs_.find(task);
    if (found == runs_.end()) return std::nullopt;
    Run& run = found->second;
    number = run.number;
    thread = run.thread;
    again = std::move(run.again);
    if (thread == 0) {
      queued = std::move(run.task);
      runs_.erase(found);
      over_.notify_all();
    }
  }
  Trace(tracer_, kTraceDebug) << "Cancel running task " << IdOf(task);
  Trace(tracer_, kTraceInfo) << "Cancel task in threadpool";
  if (thread == 0) return sOk;
  if (thread == platform::CurrentThreadId()) return sFalse;
  std::unique_lock lock(mutex_);
  over_.wait(lock, [&] {
    const auto found = runs_.find(task);
    return found == runs_.end() || found->second.number != number;
  });
  return sFalse;
}

void TaskRuns::Stop() {
  ObjectPtr<IThreadPool1> pool;
  std::unique_lock lock(mutex_);
  stopping_ = true;
  over_.wait(lock, [this] { return runs_.empty() && submitting_ == 0; });
  pool = std::move(pool_);
  lock.unlock();
}

}  // namespace oxu
