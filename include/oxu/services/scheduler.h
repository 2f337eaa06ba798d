// The scheduler calls receivers at the times that their schedules give.
//
// A component attaches a receiver under an id of its own and sets schedules for it, which are kept
// in the host's IPersistentStorage: after a restart it only has to attach its receiver again. While
// a receiver isn't there its schedules wait for it.
//
//   SecondsSchedule hourly;
//   hourly.periodInSeconds = 3600;
//   scheduler->AttachReceiver(kMyId, receiver);
//   scheduler->SetSchedule(kMyId, kCleanUp, hourly);
//   scheduler->StartScheduling();
//
// Every operation may be called from any thread, also by a receiver while it is called. Changes are
// written to the storage after a while, and at the latest when the scheduler is shut down.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/vector.h>
#include <oxu/services/schedule.h>

namespace oxu {

// Needs IPersistentStorage, and IThreadPool1 and the registries of the root locator.
inline constexpr FactoryClass CLSID_Scheduler{0xA762E747};

using schedule_receiver_id_t = std::array<std::uint8_t, 16>;

struct IScheduleReceiver : Interface<0x34FB3221> {
  // The schedule counts as delivered whatever this answers.
  // time() can still tell the second before: it is a few milliseconds behind the system's clock.
  virtual result_t OnSchedule(std::uint32_t schedule_id) = 0;
};

// eNotFound for receivers and schedules that aren't there.
struct IScheduler : Interface<0x1DAA4E9A> {
  // Takes the place of a receiver that has the same id.
  virtual result_t AttachReceiver(const schedule_receiver_id_t& id,
                                  IScheduleReceiver* receiver) = 0;
  virtual result_t DetachReceiver(const schedule_receiver_id_t& id) = 0;
  virtual result_t GetReceivers(vector_t<schedule_receiver_id_t>* ids) = 0;
  virtual result_t GetReceiver(const schedule_receiver_id_t& id, IScheduleReceiver** receiver) = 0;

  // Sets or replaces one of the receiver's schedules. eInvalidArgument for a record that is no
  // schedule, for a period of 0, and for week or month days without a day or with a time beyond it.
  virtual result_t SetSchedule(const schedule_receiver_id_t& receiver, std::uint32_t schedule_id,
                               const anyptr_t& schedule) = 0;
  virtual result_t RemoveSchedule(const schedule_receiver_id_t& receiver,
                                  std::uint32_t schedule_id) = 0;
  virtual result_t GetSchedule(const schedule_receiver_id_t& receiver, std::uint32_t schedule_id,
                               anyptr_t* schedule) = 0;
  virtual result_t GetSchedules(const schedule_receiver_id_t& receiver,
                                vector_t<ScheduleDescriptor>* schedules) = 0;

  // From now on receivers are called in time, by threads of the scheduler. A slow one holds up the
  // others, unless schedules are processed concurrently: then it can overlap itself.
  virtual result_t StartScheduling() = 0;
  virtual result_t StopScheduling() = 0;

  // Calls the receivers of all schedules that are due, on this thread unless the scheduler
  // processes them concurrently. If another thread is about to do so, it is left to that.
  virtual result_t PumpScheduleEvents() = 0;
};

struct ISchedulerConstruct : Interface<0xD70A98E2> {
  virtual result_t Construct(const SchedulerSettings* settings) = 0;
};

struct ISchedulerSettings : Interface<0x128A5ADA> {
  virtual result_t SetSettings(const SchedulerSettings* settings) = 0;
  virtual result_t GetSettings(SchedulerSettings* settings) = 0;
};

struct IScheduleTimeCalculator : Interface<0xCDF64FDF> {
  // sOk when the conditions, taken in UTC, allow the time `from`, which `*next` then is. sFalse,
  // and when they next will, or eNotMatched if they won't.
  virtual result_t GetNextFireTime(datetime_t from, const ScheduleConditions* conditions,
                                   datetime_t* next) = 0;
};

}  // namespace oxu
