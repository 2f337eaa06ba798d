// The timer: a thread that sleeps until the next task is due, and gives it to the pool.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include <boost/intrusive/list.hpp>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>
#include <oxu/threading/timer.h>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/sync/thread.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "oxu/threading/timer/armed_tasks.h"
#include "oxu/threading/timer/task_runs.h"
#include "platform/threads/event.h"

namespace oxu {

class Timer : public Implements<ITimer>, public ThreadOwner {
 public:
  // Raises ResultCodeException when there is no thread for it. `locator` is the one that it is made
  // for, if any.
  Timer(TracerRef tracer, ObjectPtr<IThreadPool1> pool, IServiceLocator* locator = nullptr);
  ~Timer();

  result_t Set(IRunnable* task, duration_t delay) override;
  result_t SetRepeating(IRunnable* task, duration_t interval, duration_t until) override;
  result_t SetPeriodic(IRunnable* task, duration_t interval) override;
  result_t Cancel(IRunnable* task) override;
  result_t CancelAndWait(IRunnable* task) override;

  IServiceLocator* GetServiceLocator() const { return locator_.get(); }

  // Forgets all tasks, refuses new ones, and waits for those that run. Never from one of them.
  void Stop();

 private:
  // A task for which CancelAndWait is under way, and which nobody arms meanwhile.
  struct Awaited : boost::intrusive::list_base_hook<> {
    const IRunnable* task;
  };

  // These are called without the lock.
  result_t Arm(IRunnable* task, duration_t interval, std::uint64_t duration);
  result_t Disarm(IRunnable* task);
  void Run();
  void RunDueTasks();

  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IServiceLocator> locator_;
  const std::shared_ptr<TaskRuns> runs_;

  std::mutex mutex_;  // guards all that follows but the event
  ArmedTasks armed_;
  boost::intrusive::list<Awaited> awaited_;
  std::uint64_t wake_time_ = ArmedTasks::kNever;  // up to which the thread sleeps
  bool stopping_ = false;

  platform::Event wake_{platform::Event::kAutoReset};
  Thread thread_;
};

}  // namespace oxu
