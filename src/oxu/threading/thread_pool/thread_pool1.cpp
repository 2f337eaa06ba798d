/*
 * Checks what callers pass and leaves the work to the engine, whose threads come from the
 * locator's thread manager. Init or Construct has to succeed first: until state_ is kReady,
 * SetSettings and the task methods answer eNotInitialized. settings_ is what GetSettings reports,
 * while the engine works with the limits derived from the same values.
 */
#include "oxu/threading/thread_pool/thread_pool1.h"

#include <optional>

#include "oxu/runtime/sync/guards.h"

namespace oxu {
namespace {

using Demand = ThreadPoolEngine::Demand;
using Limits = ThreadPoolEngine::Limits;

// Empty when the settings are refused: terminating threads isn't supported, and Limits::For checks
// the ranges, such as a maximum of 0 or one below the minimum.
std::optional<Limits> LimitsOf(const ThreadPoolParams& settings) {
  if (settings.AllowTerminating) return std::nullopt;
  return Limits::For(settings.MinimumThreads, settings.MaximumThreads, settings.TasksQueueMaxLen,
                     settings.MaxIdleTimeout);
}

// What the pool keeps of them.
ThreadPoolParams Kept(const ThreadPoolParams& settings, const Limits& limits) {
  // The length kept is the limit for queued and running tasks together, capped at kMost: a queue
  // of 100 with 8 threads is reported as 108.
  return {.MinimumThreads = settings.MinimumThreads,
          .MaximumThreads = settings.MaximumThreads,
          .DefaultThreadPriority = settings.DefaultThreadPriority,
          .TasksQueueMaxLen = limits.maximum_tasks,
          .MaxIdleTimeout = settings.MaxIdleTimeout};
}

}  // namespace

result_t ThreadPool1::Init(const ThreadPoolParams* settings, ThreadContextMaker* context_maker) {
  State expected = State::kNew;
  // Of several calls, even at the same time, one gets past this; the others change nothing.
  if (!state_.compare_exchange_strong(expected, State::kInitialising)) return eInvalidState;
  const result_t result = Start(settings, context_maker);
  state_ = Succeeded(result) ? State::kReady : State::kFailed;
  return result;
}

result_t ThreadPool1::Start(const ThreadPoolParams* settings, ThreadContextMaker* context_maker) {
  // Null means the defaults, which are checked like any others.
  const ThreadPoolParams wanted = settings ? *settings : ThreadPoolParams();
  const std::optional<Limits> limits = LimitsOf(wanted);
  if (!limits) return eInvalidArgument;
  {
    // GetSettings doesn't look at state_ and may read at the same time.
    const CriticalSectionGuard guard(settings_section_);
    settings_ = Kept(wanted, *limits);
  }
  ObjectPtr<IThreadManager> manager;
  if (const result_t result = GetInterface(GetServiceLocator(), manager); Failed(result)) {
    return result;
  }
  engine_.Init(GetServiceLocator(), std::move(manager), *limits, context_maker);
  return sOk;
}

// Elsewhere the thread manager can have the threads of such pools see all folders as they are. Here
// they always do.
result_t ThreadPool1::Construct(const ThreadPoolParams* settings) {
  // Without a context maker the tasks are run with a null context.
  return Init(settings, nullptr);
}

result_t ThreadPool1::GetSettings(ThreadPoolParams* settings) {
  if (!settings) return eInvalidArgument;
  const CriticalSectionGuard guard(settings_section_);
  *settings = settings_;
  return sOk;
}

result_t ThreadPool1::SetSettings(const ThreadPoolParams* settings) {
  if (!settings) return eInvalidArgument;
  if (!IsReady()) return eNotInitialized;
  const std::optional<Limits> limits = LimitsOf(*settings);
  if (!limits) return eInvalidArgument;
  // Held across both updates, so that of two calls at once the same one has the last word in
  // settings_ and in the engine.
  const CriticalSectionGuard guard(settings_section_);
  settings_ = Kept(*settings, *limits);
  engine_.SetLimits(*limits);
  return sOk;
}

result_t ThreadPool1::AddTask(IRunnable* task, std::int32_t priority) {
  // The same task may be queued several times.
  return Submit(task, Demand::kQueue, priority);
}

result_t ThreadPool1::AddUniqueTask(IRunnable* task, std::int32_t priority) {
  // Answers sFalse and adds nothing when the task is already queued or running.
  return Submit(task, Demand::kUnique, priority);
}

result_t ThreadPool1::Submit(IRunnable* task, Demand demand, std::int32_t priority) {
  if (!task) return eInvalidArgument;
  if (!IsReady()) return eNotInitialized;
  return Guarded([&] { return engine_.Submit(PoolTask(task), demand, priority); });
}

result_t ThreadPool1::WaitForTask(IRunnable* task) {
  if (!task) return eInvalidArgument;
  if (!IsReady()) return eNotInitialized;
  // A task the engine doesn't know counts as done and gives sOk at once. One that waits for itself
  // gets eInvalidState.
  return Guarded([&] { return engine_.WaitForTask(task); });
}

result_t ThreadPool1::CancelTask(IRunnable* task) {
  if (!task) return eInvalidArgument;
  if (!IsReady()) return eNotInitialized;
  // Reaches queued tasks only: sFalse for one that is running or unknown, sOk also for one
  // cancelled before that still has its place.
  return Guarded([&] { return engine_.CancelTask(task); });
}

result_t ThreadPool1::GetTaskState(IRunnable* task, std::uint32_t* state) {
  if (!task || !state) return eInvalidArgument;
  if (!IsReady()) return eNotInitialized;
  // A cancelled task is reported as queued until a worker pops it.
  return Guarded([&] { *state = engine_.GetTaskState(task); });
}

result_t ThreadPool1::WaitForAllTasks() {
  return IsReady() ? engine_.WaitForAllTasks() : eNotInitialized;
}

result_t ThreadPool1::CancelAllTasks() {
  if (!IsReady()) return eNotInitialized;
  // Running tasks go on to their end, hence the wait. On one of the pool's own threads the queue
  // is still emptied, but the wait answers eInvalidState.
  engine_.CancelQueuedTasks();
  return engine_.WaitForAllTasks();
}

}  // namespace oxu
