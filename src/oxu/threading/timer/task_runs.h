// The runs of a timer's tasks in its pool, of each task at most one at a time.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>

#include <oxu/runtime/tracer.h>
#include <oxu/threading/thread_pool.h>

namespace oxu {

class TaskRuns : public std::enable_shared_from_this<TaskRuns> {
 public:
  // `timer` is only a number here, from which the trace derives those of the tasks.
  TaskRuns(const void* timer, ObjectPtr<ITracer> tracer, ObjectPtr<IThreadPool1> pool)
      : timer_(timer), tracer_(std::move(tracer)), pool_(std::move(pool)) {}

  // Answers a run that has yet to be given to Submit, but that Cancel finds already; it takes over
  // `task`. Null when there is no memory, and while the task's former run isn't over: the `last`
  // one is then made up for.
  ObjectPtr<IRunnable> Begin(ObjectPtr<IRunnable>& task, bool last);
  void Submit(const IRunnable* task, const ObjectPtr<IRunnable>& run);

  // None when the task has no run. sOk when it had not begun, and never will. sFalse when it had:
  // it is over then, unless this is called from within it.
  std::optional<result_t> Cancel(const IRunnable* task);

  // Waits until all runs are over, and lets go of the pool. Nothing may begin any more.
  void Stop();

  // How the trace names a task.
  struct TraceId {
    std::uintptr_t number;
  };
  TraceId IdOf(const IRunnable* task) const {
    return {reinterpret_cast<std::uintptr_t>(task) ^ reinterpret_cast<std::uintptr_t>(timer_)};
  }

 private:
  // What the pool gets. One whose run was cancelled may stay in its queue, even longer than the
  // timer lives.
  class PoolTask;

  struct Run {
    std::uint64_t number = 0;
    ObjectPtr<IRunnable> task;   // until the run begins
    ObjectPtr<IRunnable> again;  // to be run once more afterwards
    std::uint32_t thread = 0;    // on which it has begun
  };

  // These need the lock.
  ObjectPtr<IRunnable> Make(ObjectPtr<IRunnable>& task);

  // These are called without the lock.
  ObjectPtr<IRunnable> Claim(const IRunnable* task, std::uint64_t number);
  void Finish(const IRunnable* task);

  const void* const timer_;
  const ObjectPtr<ITracer> tracer_;

  std::mutex mutex_;  // guards all that follows
  ObjectPtr<IThreadPool1> pool_;
  // By their tasks, which are no more than an address once they run.
  std::unordered_map<const IRunnable*, Run> runs_;
  std::uint64_t last_number_ = 0;
  std::uint32_t submitting_ = 0;  // calls of Submit that use the pool
  bool stopping_ = false;
  std::condition_variable over_;  // a run is, or one of those calls
};

template <class Stream>
Stream& operator<<(Stream& stream, const TaskRuns::TraceId& id) {
  return stream << "(" << id.number << ")";
}

}  // namespace oxu
