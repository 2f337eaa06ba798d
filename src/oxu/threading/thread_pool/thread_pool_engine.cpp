#include "oxu/threading/thread_pool/thread_pool_engine.h"

#include <algorithm>
#include <utility>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/sync/thread.h"
#include "platform/process/clock.h"
#include "platform/threads/thread.h"

namespace oxu {
namespace {

// Workers would crowd around the lock if they tried again as soon as callers do.
constexpr int kWorkersPauses = 256;

// The lock is held for less time than it takes to fall asleep on it.
void LockSoon(std::unique_lock<std::mutex>& lock, int pauses = 1) {
  constexpr int kMostPauses = 1024;
  for (; pauses <= kMostPauses; pauses *= 2) {
    if (lock.try_lock()) return;
    for (int pause = 0; pause < pauses; ++pause) platform::PauseProcessor();
  }
  lock.lock();
}

}  // namespace

// Marks the calling thread as one of an engine's. Scopes nest: a pool's worker runs within one of
// the thread manager.
class ThreadPoolEngine::OwnThreadScope {
 public:
  explicit OwnThreadScope(const ThreadPoolEngine* engine) : engine_(engine), outer_(innermost_) {
    innermost_ = this;
  }
  OwnThreadScope(const OwnThreadScope&) = delete;
  OwnThreadScope& operator=(const OwnThreadScope&) = delete;
  ~OwnThreadScope() { innermost_ = outer_; }

  static bool IsWithin(const ThreadPoolEngine* engine) {
    const OwnThreadScope* scope = innermost_;
    while (scope && scope->engine_ != engine) scope = scope->outer_;
    return scope != nullptr;
  }

 private:
  static constinit thread_local const OwnThreadScope* innermost_;

  const ThreadPoolEngine* const engine_;
  const OwnThreadScope* const outer_;
};

constinit thread_local const ThreadPoolEngine::OwnThreadScope*
    ThreadPoolEngine::OwnThreadScope::innermost_ = nullptr;

// What the provider runs for one worker. The engine waits for its end.
class ThreadPoolEngine::ThreadStarter : public Implements<IRunnable> {
 public:
  ThreadStarter(ThreadPoolEngine& engine, PoolTask&& task) : engine_(engine) {
    worker_.front().task = std::move(task);
    const std::lock_guard guard(engine_.mutex_);
    ++engine_.starters_;
  }
  ~ThreadStarter() {
    Lock lock(engine_.mutex_);
    if (TakeUp()) engine_.OnThreadStartFailed(lock);  // the provider dropped it
    --engine_.starters_;
    engine_.changed_.notify_all();
  }

  // True once: for who runs the worker, or knows that nobody will.
  bool TakeUp() { return !taken_up_.exchange(true); }

  result_t Run(void*) override {
    if (TakeUp()) engine_.RunWorker(worker_);
    return sOk;
  }

 private:
  ThreadPoolEngine& engine_;
  Workers worker_{1};
  std::atomic<bool> taken_up_{false};
};

std::optional<ThreadPoolEngine::Limits> ThreadPoolEngine::Limits::For(std::uint32_t minimum_threads,
                                                                      std::uint32_t maximum_threads,
                                                                      std::uint32_t queue_length,
                                                                      duration_t idle_timeout) {
  if (queue_length == 0xFFFFFFFF) queue_length = kMost;
  if (maximum_threads == 0 || maximum_threads > kMost || maximum_threads < minimum_threads ||
      queue_length > kMost) {
    return std::nullopt;
  }
  return Limits{.minimum_threads = minimum_threads,
                .maximum_threads = maximum_threads,
                .maximum_tasks = std::min(queue_length + maximum_threads, kMost),
                .idle_timeout = idle_timeout};
}

void ThreadPoolEngine::Init(IServiceLocator* locator, ObjectPtr<IThreadProvider> provider,
                            const Limits& limits, ThreadContextMaker* contexts) {
  GetInterface(locator, tracer_);
  GetInterface(locator, telemetry_);
  provider_ = std::move(provider);
  contexts_ = contexts;
  limits_ = limits;
}

void ThreadPoolEngine::SetLimits(const Limits& limits) {
  {
    const std::lock_guard guard(mutex_);
    limits_ = limits;
    if (threads_ > limits.maximum_threads) {
      if (limits.ends_surplus) Dismiss(threads_ - limits.maximum_threads);
      return;
    }
    const std::size_t possible = limits.maximum_threads - threads_;
    const std::size_t wanted = std::min(queue_.size(), possible);
    if (wanted == 0 || stopping_) return;
    CountChain(static_cast<std::uint32_t>(wanted));
  }
  StartWorker();
}

result_t ThreadPoolEngine::Submit(PoolTask task, Demand demand, std::int32_t priority) {
  const bool own_thread = demand == Demand::kOwnThread;
  ObjectPtr<TaskHandle> handle;  // of a queued task that depends on the thread that is started
  Worker* idle = nullptr;
  {
    Lock lock(mutex_, std::defer_lock);
    LockSoon(lock);
    // A task for which no worker can be started relies on the others. As long as each of them may
    // still be refused, it waits for the provider's answer.
    changed_.wait(lock, [&] {
      return own_thread || threads_ < limits_.maximum_threads || threads_ > unanswered_;
    });
    if (tasks_ >= limits_.maximum_tasks) return eInsufficientResources;
    if (stopping_) return eInvalidState;
    if (demand == Demand::kUnique && (queue_.Find(task.identity) || FindRunning(task.identity))) {
      return sFalse;
    }
    queue_.ForgetCancelled(task.identity);

    // In a burst the workers fetch each other, so that who brings the tasks doesn't pay for it.
    const bool passed_on = !own_thread && queue_.size() > 0 && called_ + waking_ > 0;
    if (passed_on || !searchers_.empty()) {
      queue_.Push(priority, std::move(task));
      ++tasks_;
      if (!passed_on) CallSearcher();
      return sOk;
    }
    if (!idle_.empty()) {
      idle = &idle_.front();
      Assign(*idle, std::move(task));  // nobody has its handle yet and could have cancelled it
      LeaveIdle(idle_.begin());
      ++waking_;
      ++tasks_;
    } else {
      const bool start = threads_ < limits_.maximum_threads;
      if (own_thread) {
        if (!start) return eInsufficientResources;
      } else {
        if (start && threads_ <= unanswered_) handle = task.GetHandle();
        queue_.Push(priority, std::move(task));
        ++tasks_;
        if (!start) return sOk;
      }
      CountChain(1);
    }
  }
  if (idle) {
    idle->wake.Set();
    return sOk;
  }
  // Not through the queue, where the thread of another task could take it and leave that one alone.
  if (own_thread) return StartWorker(std::move(task));
  const result_t started = StartWorker();
  if (Succeeded(started) || !handle || Failed(handle->Cancel())) return sOk;
  return eInsufficientResources;
}

ThreadPoolEngine::Worker* ThreadPoolEngine::FindRunning(const IRunnable* task) {
  const auto found = std::find_if(busy_.begin(), busy_.end(), [task](const Worker& worker) {
    return worker.running.load(std::memory_order_relaxed) == task;
  });
  return found == busy_.end() ? nullptr : &*found;
}

result_t ThreadPoolEngine::WaitForTask(const IRunnable* task) {
  ObjectPtr<TaskHandle> handle;
  {
    const std::lock_guard guard(mutex_);
    if (PoolTask* const queued = queue_.Find(task)) {
      handle = queued->GetHandle();
    } else if (Worker* const worker = FindRunning(task)) {
      ObjectPtr<TaskHandle>& running = worker->task.handle;
      if (!running) running = Object<TaskHandle>::New(worker->thread);
      handle = running;
    }
  }
  return handle ? handle->Wait() : sOk;
}

result_t ThreadPoolEngine::CancelTask(const IRunnable* task) {
  ObjectPtr<IRunnable> cancelled;  // may die, and then outside the lock
  const std::lock_guard guard(mutex_);
  if (PoolTask* const queued = queue_.Find(task)) {
    cancelled = queued->Cancel();
    return sOk;
  }
  return !FindRunning(task) && queue_.HasCancelled(task) ? sOk : sFalse;
}

TaskState ThreadPoolEngine::GetTaskState(const IRunnable* task) {
  const std::lock_guard guard(mutex_);
  if (queue_.Find(task)) return kTaskQueued;
  if (FindRunning(task)) return kTaskRunning;
  return queue_.HasCancelled(task) ? kTaskQueued : kTaskAbsent;
}

result_t ThreadPoolEngine::WaitForAllTasks() {
  if (OwnThreadScope::IsWithin(this)) return eInvalidState;
  Lock lock(mutex_);
  const std::uint64_t before = times_quiet_;
  changed_.wait(lock, [&] { return (tasks_ == 0 && starting_ == 0) || times_quiet_ != before; });
  return sOk;
}

void ThreadPoolEngine::CancelQueuedTasks() {
  Lock lock(mutex_);
  CancelQueue(lock);
}

void ThreadPoolEngine::CancelQueue(Lock& lock) {
  TaskQueue cancelled = std::exchange(queue_, {});
  const std::size_t count = cancelled.size();
  lock.unlock();
  for (PoolTask task; cancelled.Pop(task);) task.Cancel().reset();
  lock.lock();
  tasks_ -= count;
  NotifyIfQuiet();
}

result_t ThreadPoolEngine::Stop() {
  if (OwnThreadScope::IsWithin(this)) return eInvalidState;
  Lock lock(mutex_);
  stopping_ = true;
  GiveUpChain();
  Dismiss(idle_.size());
  changed_.wait(lock, [&] { return threads_ == 0 && starters_ == 0; });
  return sOk;
}

void ThreadPoolEngine::NotifyIfQuiet() {
  if (tasks_ > 0 || starting_ > 0) return;
  ++times_quiet_;
  changed_.notify_all();
}

result_t ThreadPoolEngine::StartWorkers(std::uint32_t count, bool wait) {
  if (count == 0) return sOk;
  Lock lock(mutex_);
  if (stopping_) return eInvalidState;
  const std::uint32_t failed_before = failed_starts_;
  CountChain(count);
  lock.unlock();
  const result_t first = StartWorker();
  if (Failed(first) || !wait) return first;
  lock.lock();
  changed_.wait(lock, [&] { return starting_ == 0; });
  return failed_starts_ == failed_before ? sOk : eInsufficientResources;
}

// Counts workers of which the caller starts the first.
void ThreadPoolEngine::CountChain(std::uint32_t count) {
  threads_ += count;
  starting_ += count;
  unanswered_ += count;
  chained_ += count - 1;
}

// Of a worker that has been counted. It begins with `task`, if any.
result_t ThreadPoolEngine::StartWorker(PoolTask task) {
  ObjectPtr<ThreadStarter> starter;
  const result_t result = Guarded([&] {
    starter = Object<ThreadStarter>::New(*this, std::move(task));
    return provider_->Run(starter.get());
  });
  Lock lock(mutex_);
  --unanswered_;
  if (Failed(result) && (!starter || starter->TakeUp())) OnThreadStartFailed(lock);
  changed_.notify_all();
  return result;
}

void ThreadPoolEngine::StartNextOfChain() {
  {
    const std::lock_guard guard(mutex_);
    if (chained_ == 0) return;
    --chained_;
  }
  StartWorker();
}

void ThreadPoolEngine::GiveUpChain() {
  const std::uint32_t given_up = std::exchange(chained_, 0);
  threads_ -= given_up;
  starting_ -= given_up;
  unanswered_ -= given_up;
  failed_starts_ += given_up;
}

// A worker was counted that will not come. When there is no other, what is queued can't run.
void ThreadPoolEngine::OnThreadStartFailed(Lock& lock) {
  GiveUpChain();
  --threads_;
  --starting_;
  ++failed_starts_;
  if (threads_ == 0) CancelQueue(lock);
  NotifyIfQuiet();
}

// `own` has the worker, whose place the lists need for a while.
void ThreadPoolEngine::RunWorker(Workers& own) {
  const ModuleThreadScope module_thread;
  const OwnThreadScope own_thread(this);
  SetCurrentThreadDescription(u"thread manager");
  StartNextOfChain();

  void* context = nullptr;
  const result_t ready =
      Guarded(tracer_, "ThreadProcedure cannot install new context generator for the thread", [&] {
        if (contexts_) context = contexts_->Create();
      });
  if (Failed(ready)) {
    Trace(tracer_, kTraceError) << "Thread procedure of a new thread cannot be initialized.";
    Lock lock(mutex_);
    return OnThreadStartFailed(lock);
  }

  const auto self = own.begin();
  self->thread = platform::CurrentThreadId();
  Lock lock(mutex_);
  busy_.splice(busy_.begin(), own);
  --starting_;
  bool has_task = self->task.task != nullptr;
  if (has_task) ++tasks_;
  NotifyIfQuiet();
  const ScopeGuard destroy_context([&] {
    if (contexts_) Guarded(tracer_, nullptr, [&] { contexts_->Destroy(context); });
  });
  for (; has_task || AwaitTask(self, context, lock); has_task = false) {
    PassOnAndUnlock(lock);
    try {
      RunTask(*self, context);
    } catch (...) {  // it has ended the thread: pthread_exit
      LoseWorker(self, own);
      throw;
    }
    LockSoon(lock, kWorkersPauses);
    FinishTask(*self, lock);
  }
  own.splice(own.begin(), busy_, self);
  lock.unlock();
}

// With its thread, in the middle of a task. Another one has to look at the queue.
void ThreadPoolEngine::LoseWorker(Workers::iterator self, Workers& own) {
  Lock lock(mutex_);
  FinishTask(*self, lock);
  --threads_;
  own.splice(own.begin(), busy_, self);
  if (queue_.size() == 0) return;
  CountChain(1);
  lock.unlock();
  StartWorker();
}

void ThreadPoolEngine::FinishTask(Worker& self, Lock& lock) {
  --tasks_;
  NotifyIfQuiet();
  if (const ObjectPtr<TaskHandle> handle = std::move(self.task.handle)) {
    lock.unlock();
    handle->Finish();
    lock.lock();
  }
}

// True with a task for the worker. False when it has to end, and no longer counts.
bool ThreadPoolEngine::AwaitTask(Workers::iterator self, void* context, Lock& lock) {
  // Those that are left when a worker is too many are busy and will look at the queue.
  const auto is_surplus = [this] {
    return limits_.ends_surplus && threads_ > limits_.maximum_threads + unanswered_;
  };
  if (!is_surplus()) {
    if (TakeQueued(*self)) return true;
    Search(*self, lock);
    if (TakeQueued(*self)) return true;
  }
  if (stopping_ || is_surplus()) {
    --threads_;
    return false;
  }

  TaskQueue outgrown;
  if (queue_.IsOutgrown()) outgrown = std::exchange(queue_, {});
  self->idle = true;
  idle_.splice(idle_.begin(), busy_, self);
  duration_t timeout =
      threads_ > limits_.minimum_threads ? limits_.idle_timeout : platform::kForever;
  lock.unlock();
  outgrown = {};
  if (contexts_) Guarded(tracer_, nullptr, [&] { contexts_->Idle(context); });
  const std::uint64_t asleep_since = platform::UptimeTicks();
  while (!self->wake.Wait(timeout)) {
    lock.lock();
    if (self->idle && threads_ > limits_.minimum_threads) {
      LeaveIdle(self);
      --threads_;
      return false;
    }
    lock.unlock();
    timeout = platform::kForever;  // the pool keeps it, or someone is just about to wake it
  }
  const auto slept = platform::UptimeTicks() - asleep_since;
  lock.lock();
  if (!self->task.task) return false;
  --waking_;
  self->in_burst = slept < datetime::kMillisecond / 5 && waking_ > 0;
  self->slept_long = slept >= datetime::kMillisecond / 20;
  return true;
}

bool ThreadPoolEngine::TakeQueued(Worker& worker) {
  for (PoolTask task; queue_.Pop(task);) {
    if (Assign(worker, std::move(task))) return true;
    --tasks_;
    NotifyIfQuiet();
  }
  return false;
}

// False when the task has been cancelled.
bool ThreadPoolEngine::Assign(Worker& worker, PoolTask&& task) {
  if (!task.Claim(worker.thread)) return false;
  worker.running.store(task.identity, std::memory_order_relaxed);
  worker.task = std::move(task);
  return true;
}

// Tasks come in bursts. To look out for the next one a little longer, about ten microseconds, costs
// less than to sleep and be woken, or to end and be started again. A few workers at a time do it:
// a single one would still be on his way to one task when the next comes. One who was needed again
// right after he had given up, and others with him, looks out for longer than it takes to wake
// another. Not so when tasks merely follow each other: he would keep the processor from the very
// thread that is to bring the next one.
//
// One whose last sleep was longer than any search is likely to wait as long again, and sleeps at
// once.
void ThreadPoolEngine::Search(Worker& self, Lock& lock) {
  const int looks = self.in_burst ? 600 : 50;
  constexpr int kPausesBetween = 8;

  if (self.slept_long || searchers_.size() == searchers_.capacity() || stopping_) return;
  searchers_.push_back(&self);
  self.found.store(false, std::memory_order_relaxed);
  lock.unlock();
  for (int i = 0; i < looks && !self.found.load(std::memory_order_relaxed); ++i) {
    for (int pause = 0; pause < kPausesBetween; ++pause) platform::PauseProcessor();
  }
  LockSoon(lock, kWorkersPauses);
  if (self.found.load(std::memory_order_relaxed)) --called_;
  searchers_.erase(std::remove(searchers_.begin(), searchers_.end(), &self), searchers_.end());
}

void ThreadPoolEngine::CallSearcher() {
  searchers_.back()->found.store(true, std::memory_order_relaxed);
  searchers_.pop_back();
  ++called_;
}

// Gets one more worker for what is queued, unless one is on his way, who will do the same.
void ThreadPoolEngine::PassOnAndUnlock(Lock& lock) {
  if (queue_.size() == 0 || called_ + waking_ > 0) {
    lock.unlock();
  } else if (!searchers_.empty()) {
    CallSearcher();
    lock.unlock();
  } else if (!idle_.empty()) {
    Worker& idle = idle_.front();
    if (!TakeQueued(idle)) return lock.unlock();
    LeaveIdle(idle_.begin());
    ++waking_;
    lock.unlock();
    idle.wake.Set();
  } else {
    if (starting_ > 0 || threads_ >= limits_.maximum_threads) return lock.unlock();
    CountChain(1);
    lock.unlock();
    StartWorker();
  }
}

void ThreadPoolEngine::RunTask(Worker& self, void* context) {
  const ObjectPtr<IRunnable> task = std::move(self.task.task);
  // Before the task can die, and another one can have its address.
  const ScopeGuard has_run([&] { self.running.store(nullptr, std::memory_order_relaxed); });
  const result_t result =
      Guarded(tracer_, "ThreadProcedure caught an exception from the runnable task",
              [&] { task->Run(context); });
  if (Failed(result) && telemetry_) telemetry_->OnTaskException();
}

void ThreadPoolEngine::LeaveIdle(Workers::iterator worker) {
  worker->idle = false;
  busy_.splice(busy_.begin(), idle_, worker);
}

// Has idle workers end.
void ThreadPoolEngine::Dismiss(std::size_t count) {
  for (; count > 0 && !idle_.empty(); --count) {
    const auto worker = idle_.begin();
    LeaveIdle(worker);
    --threads_;
    worker->wake.Set();
  }
}

}  // namespace oxu
