// The scheduler behind its facade: it keeps the timer set for the next schedule and calls the
// receivers.
//
// No lock is held while a receiver is called. Timer and pool may still have tasks of a scheduler
// that is gone: they hold it weakly.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include <oxu/services/persistent_storage.h>
#include <oxu/services/scheduler.h>
#include <oxu/threading/thread_pool.h>
#include <oxu/threading/timer.h>

#include "oxu/runtime/object/object.h"
#include "oxu/serialization/storage_serializer/storage_serializer.h"
#include "oxu/services/scheduler/receiver_table.h"
#include "oxu/services/scheduler/schedule_store.h"
#include "oxu/services/scheduler/schedule_table.h"

namespace oxu::scheduler {

class SchedulerImpl : public ObjectBase, public std::enable_shared_from_this<SchedulerImpl> {
 public:
  explicit SchedulerImpl(IServiceLocator* locator);

  // Once, before anything else.
  result_t Load();

  // Once, after everything else: returns when no receiver is called any more and all is saved. A
  // receiver that calls this itself isn't waited for.
  void FinalRelease();

  result_t AttachReceiver(const schedule_receiver_id_t& id, IScheduleReceiver* receiver);
  result_t DetachReceiver(const schedule_receiver_id_t& id);
  result_t GetReceivers(vector_t<schedule_receiver_id_t>* ids);
  result_t GetReceiver(const schedule_receiver_id_t& id, IScheduleReceiver** receiver);
  result_t SetSchedule(const schedule_receiver_id_t& receiver, std::uint32_t schedule_id,
                       const anyptr_t& schedule);
  result_t RemoveSchedule(const schedule_receiver_id_t& receiver, std::uint32_t schedule_id);
  result_t GetSchedule(const schedule_receiver_id_t& receiver, std::uint32_t schedule_id,
                       anyptr_t* schedule);
  result_t GetSchedules(const schedule_receiver_id_t& receiver,
                        vector_t<ScheduleDescriptor>* schedules);
  result_t StartScheduling();
  result_t StopScheduling();
  result_t PumpScheduleEvents();

  result_t Construct(const SchedulerSettings* settings);
  result_t SetSettings(const SchedulerSettings* settings);
  result_t GetSettings(SchedulerSettings* settings);

  result_t GetNextFireTime(datetime_t from, const ScheduleConditions* conditions, datetime_t* next);

 private:
  class TimerTask;
  class CallbackTask;
  enum class Pumping { kAllowed, kNotNow };

  result_t StoreSettings(const SchedulerSettings* settings, const char* name);

  // These need the lock of the state.
  ITimer* GetTimer();
  void SetTimer();

  // These are called without any lock.
  void Reschedule(Pumping pumping);
  void ProcessEventsByTimer();
  void Pump();
  void PumpInPool();
  void ProcessSchedule(const FiredSchedule& fired);
  void FailSchedule(const FiredSchedule& fired);

  ObjectPtr<IThreadPool1> GetPool();

  void SaveInTime();
  void Save();

  result_t Fail(result_t result, const char* expression, const char* message = "",
                SourcePosition at = SourcePosition::Here()) const;

  const ObjectPtr<ITracer> tracer_;  // with the scheduler's tag
  ScheduleTable schedules_;
  ReceiverTable receivers_;
  std::atomic<bool> stopped_{false};
  std::atomic<std::uint32_t> pump_requests_{0};

  std::mutex state_mutex_;  // guards what follows up to the next one
  bool started_ = false;
  SchedulerSettings settings_;
  ObjectPtr<ITimer> timer_;
  ObjectPtr<IRunnable> timer_task_;
  bool timer_is_set_ = false;
  datetime_t next_fire_time_ = datetime_t::Invalid();
  ObjectPtr<IRunnable> save_task_;
  std::uint64_t next_save_;  // on the clock of the uptime

  std::mutex pool_mutex_;
  ObjectPtr<IThreadPool1> pool_;

  std::mutex save_mutex_;
  ObjectPtr<StorageSerializer> serializer_;
  ScheduleStore store_;
};

}  // namespace oxu::scheduler
