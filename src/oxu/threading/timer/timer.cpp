#include "oxu/threading/timer/timer.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "platform/process/clock.h"

namespace oxu {
namespace {

constexpr std::uint64_t kEndless = ArmedTasks::kNever;

std::uint64_t Now() { return platform::UptimeTicks() / datetime::kMillisecond; }

struct Count {
  std::size_t armed;
};
template <class Stream>
Stream& operator<<(Stream& stream, const Count& count) {
  return stream << "count:" << count.armed << "," << count.armed;
}

}  // namespace

Timer::Timer(TracerRef tracer, ObjectPtr<IThreadPool1> pool, IServiceLocator* locator)
    : tracer_(MakePrefixTracer("oxu_tim", tracer)),
      locator_(locator),
      runs_(std::make_shared<TaskRuns>(this, tracer_, std::move(pool))) {
  try {
    thread_ = Thread([this] { Run(); });
  } catch (const ResultCodeException& error) {
    throw ResultCodeException(error.GetResultCode(), "Can't create timer thread");
  }
  Trace(tracer_, kTraceInfo) << "Timer initialized";
}

Timer::~Timer() {
  Trace(tracer_, kTraceDebug) << "Timer::~Timer";
  Stop();
  Trace(tracer_, kTraceInfo) << "Timer destroyed";
}

void Timer::Stop() {
  {
    ArmedTasks forgotten;  // may die, and then outside the lock
    const std::lock_guard guard(mutex_);
    if (std::exchange(stopping_, true)) return;
    std::swap(forgotten, armed_);
  }
  wake_.Set();
  thread_.Join();
  runs_->Stop();
}

result_t Timer::Set(IRunnable* task, duration_t delay) { return Arm(task, delay, 0); }

result_t Timer::SetRepeating(IRunnable* task, duration_t interval, duration_t until) {
  if (until == 0) return Set(task, interval);
  if (interval == 0) return eInvalidArgument;
  return Arm(task, interval, duration_t{until - interval + 1});
}

result_t Timer::SetPeriodic(IRunnable* task, duration_t interval) {
  return interval == 0 ? eInvalidArgument : Arm(task, interval, kEndless);
}

// The first firing that is planned for `duration` or later is the last.
result_t Timer::Arm(IRunnable* task, duration_t interval, std::uint64_t duration) {
  if (!task) return eInvalidArgument;
  return Guarded([&] {
    bool wake;
    {
      const std::lock_guard guard(mutex_);
      if (stopping_) return eInvalidState;
      if (std::ranges::count(awaited_, task, &Awaited::task) != 0) return sOk;
      const std::uint64_t now = Now();
      // The millisecond in which this happens is partly over.
      const std::uint64_t start = interval == 0 ? now : now + 1;
      const std::uint64_t due = start + interval;
      armed_.Arm(task, {.due = due,
                        .interval = interval,
                        .end = duration == kEndless ? kEndless : start + duration});
      // The thread may not have noticed yet that the system has slept in the meantime.
      wake = due < wake_time_ || wake_time_ <= now;
    }
    if (wake) wake_.Set();
    return sOk;
  });
}

result_t Timer::Disarm(IRunnable* task) {
  ObjectPtr<IRunnable> disarmed;  // may die, and then outside the lock
  Count count;
  {
    const std::lock_guard guard(mutex_);
    disarmed = armed_.Disarm(task);
    count.armed = armed_.size();
  }
  if (!disarmed) {
    Trace(tracer_, kTraceInfo) << "Cancel: task not found " << count;
    return sFalse;
  }
  // So the trace has always said. The thread sleeps on: to wake up once for nothing costs less than
  // to be woken for each task that is cancelled.
  Trace(tracer_, kTraceDebug) << "Wakeup thread " << count;
  return sOk;
}

result_t Timer::Cancel(IRunnable* task) {
  Trace(tracer_, kTraceInfo) << "Cancel:" << runs_->IdOf(task);
  return Disarm(task);
}

result_t Timer::CancelAndWait(IRunnable* task) {
  Trace(tracer_, kTraceInfo) << "CancelAndWait:" << runs_->IdOf(task);
  Awaited awaited{{}, task};
  {
    const std::lock_guard guard(mutex_);
    awaited_.push_back(awaited);
  }
  const ScopeGuard over([&] {
    const std::lock_guard guard(mutex_);
    awaited_.erase(awaited_.iterator_to(awaited));
  });
  const result_t disarmed = Disarm(task);
  return runs_->Cancel(task).value_or(disarmed);
}

// The pool may be the host's. What it raises costs one firing, not the timer.
void Timer::Run() {
  while (Failed(Guarded(tracer_, "Timer thread exception", [this] { RunDueTasks(); }))) continue;
  Trace(tracer_, kTraceInfo) << "Timer thread finished";
}

void Timer::RunDueTasks() {
  // What the system sleeps meanwhile doesn't count as waiting, but the tasks are due all the same.
  constexpr std::uint64_t kLongestWait = 60'000;

  for (;;) {
    std::optional<ArmedTasks::Firing> firing;
    const IRunnable* task = nullptr;  // no more than its address
    ObjectPtr<IRunnable> run;
    duration_t wait = platform::kForever;
    {
      const std::lock_guard guard(mutex_);
      if (stopping_) break;
      const std::uint64_t now = Now();
      firing = armed_.Take(now);
      if (firing) {
        task = firing->task.get();
        run = runs_->Begin(firing->task, firing->last);
        // While it is armed, and the lock is held, this isn't its last reference. From here on
        // CancelAndWait may promise that there is none.
        if (!firing->last) firing->task.reset();
      } else {
        wake_time_ = armed_.NextDue();
        if (wake_time_ != ArmedTasks::kNever) {
          wait = static_cast<duration_t>(std::min(wake_time_ - now, kLongestWait));
        }
      }
    }
    if (run) runs_->Submit(task, run);
    if (!firing) wake_.Wait(wait);
  }
}

}  // namespace oxu
