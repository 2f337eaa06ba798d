/*
 * Turns the settings into limits, gives tasks to the engine without a priority of their own, so
 * that they run in order of arrival, and hands out handles to them. Init connects the engine with
 * its provider and starts the minimum of workers. The other methods don't check for that, as
 * ThreadManager hands out a pool only after Init has succeeded.
 */
#include "oxu/threading/thread_pool/thread_pool2.h"

#include <optional>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/sync/guards.h"

namespace oxu {
namespace {

using Limits = ThreadPoolEngine::Limits;

std::optional<Limits> LimitsOf(const ThreadPoolSettings& settings) {
  std::optional<Limits> limits = Limits::For(settings.minimumThreads, settings.maximumThreads,
                                             settings.taskQueueMaxLength, settings.idleTimeout);
  // Lowering the maximum then ends workers: from 8 threads to 3, up to five idle ones go at once,
  // busy ones after their task.
  if (limits) limits->ends_surplus = true;
  return limits;
}

}  // namespace

void* ThreadPool2::GeneratedContexts::Create() {
  void* context = nullptr;
  // Raised on the new worker's thread, where the engine catches it and counts the worker as one
  // that failed to start.
  ThrowIfFailed(generator->CreateContext(&context));
  return context;
}

result_t ThreadPool2::Init(ObjectPtr<IThreadProvider> threads, const ThreadPoolSettings& settings,
                           IThreadContextGenerator* context_generator) {
  const std::optional<Limits> limits = LimitsOf(settings);
  if (!limits) return eInvalidArgument;
  settings_ = settings;
  // Set before the engine starts workers, which call it through contexts_.
  contexts_.generator = ObjectPtr(context_generator);
  engine_.Init(GetServiceLocator(), std::move(threads), *limits,
               context_generator ? &contexts_ : nullptr);
  // With a minimum of 4 this returns when all four have started or failed; with asyncReservation,
  // once the first has been asked for.
  return engine_.StartWorkers(settings.minimumThreads, !settings.asyncReservation);
}

result_t ThreadPool2::AddTask(IRunnable* task, ITaskHandle** handle) {
  if (!task) return eInvalidArgument;
  return Guarded([&] {
    PoolTask added(task);
    ObjectPtr<TaskHandle> own;
    // Taken before `added` is moved away. If the engine refuses the task, `own` releases the
    // handle and the caller gets null.
    if (handle) own = added.GetHandle();
    const result_t result = engine_.Submit(std::move(added), ThreadPoolEngine::Demand::kQueue);
    if (handle) *handle = Succeeded(result) ? own.relinquish() : nullptr;
    return result;
  });
}

result_t ThreadPool2::CancelAllTasks() {
  // Doesn't wait: tasks that already run go on after the return.
  engine_.CancelQueuedTasks();
  return sOk;
}

result_t ThreadPool2::SetSettings(const ThreadPoolSettings* settings) {
  const std::optional<Limits> limits = settings ? LimitsOf(*settings) : std::nullopt;
  if (!limits) return eInvalidArgument;
  const CriticalSectionGuard guard(settings_section_);
  // These two took effect when Init started the workers and can't change later. A refusal leaves
  // the other settings as they were, too.
  if (settings->minimumThreads != settings_.minimumThreads ||
      settings->asyncReservation != settings_.asyncReservation) {
    return eNotSupported;
  }
  settings_ = *settings;
  engine_.SetLimits(*limits);
  return sOk;
}

result_t ThreadPool2::GetSettings(ThreadPoolSettings* settings) {
  if (!settings) return eInvalidArgument;
  const CriticalSectionGuard guard(settings_section_);
  *settings = settings_;
  return sOk;
}

}  // namespace oxu
