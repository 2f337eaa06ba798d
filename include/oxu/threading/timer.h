// Timers: objects that run tasks later, once or again and again.
//
// A timer has at most one plan for each task object, and keeps the task alive as long. When its
// time has come the task runs on a thread of the timer's pool, never earlier than planned. A task
// never runs twice at a time: while its former run is queued or in progress, a periodic firing is
// dropped, and a last or only one is made up for when that run is over.
//
// Every operation may be called from any thread, also from within a task. A timer may be released
// for the last time anywhere. It then forgets its plans; runs that the pool has already got end
// before the release does, unless that is on a thread of the module.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/threading/thread_pool.h>

namespace oxu {

// With a pool of its own, of up to 64 threads. Needs IThreadManager.
inline constexpr FactoryClass CLSID_Timer{0x002849BC};
// On the IThreadPool1 of the service locator.
inline constexpr FactoryClass CLSID_SharedPoolTimer{0x0BD71EB0};

// All times are milliseconds from now. Whatever plan the task had is replaced.
struct ITimer : Interface<0xCCD50778> {
  virtual result_t Set(IRunnable* task, duration_t delay) = 0;

  // Runs the task every `interval` until the next run would come later than `until`, but at least
  // once.
  virtual result_t SetRepeating(IRunnable* task, duration_t interval, duration_t until) = 0;
  virtual result_t SetPeriodic(IRunnable* task, duration_t interval) = 0;

  // sFalse when there was no plan. What the pool has already got runs nevertheless.
  virtual result_t Cancel(IRunnable* task) = 0;

  // When it returns, the task is not running and will not run, and the timer has let go of it.
  // Answers what Cancel would if the pool had not got the task; else sOk when that run had not
  // begun, and sFalse when it had. A task that calls this for itself is not waited for. To arm
  // the task while this waits, as the run itself may, has no effect.
  virtual result_t CancelAndWait(IRunnable* task) = 0;
};

// Its timers need what those classes need.
inline constexpr DirectClass CLSID_TimerFactory{0x5B9352E5};

struct TimerWithPool {
  ObjectPtr<ITimer> timer;
  ObjectPtr<IThreadPool1> pool;
};

// Makes timers with pools of their own, of at most `maximum_threads` threads; 0 is taken as 1. Its
// operations raise a ResultCodeException when they fail.
struct ITimerFactory : Interface<0x64E17921> {
  virtual TimerWithPool CreateTimerWithPool(std::uint32_t maximum_threads) = 0;
  virtual ObjectPtr<ITimer> CreateTimer(std::uint32_t maximum_threads) = 0;
  // The one that all share.
  virtual ObjectPtr<ITimer> GetTimer() = 0;
};

}  // namespace oxu
