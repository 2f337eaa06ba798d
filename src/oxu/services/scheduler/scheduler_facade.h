// What callers hold of the scheduler: it lets go of it when it is shut down.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/shutdown.h>
#include <oxu/services/scheduler.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/services/scheduler/scheduler_impl.h"

namespace oxu::scheduler {

// Shutdown waits for every call that is in progress. Its other operations answer eInvalidState
// afterwards.
class SchedulerFacade
    : public ObjectBase,
      public ImplementsNulling<IScheduler, ISchedulerConstruct, ISchedulerSettings,
                               IScheduleTimeCalculator, IShutdown>,
      public ThreadOwner {
 public:
  // Raises what keeps the scheduler from being made.
  explicit SchedulerFacade(IServiceLocator* locator);
  ~SchedulerFacade() { Shutdown(); }

  result_t AttachReceiver(const schedule_receiver_id_t& id, IScheduleReceiver* receiver) override {
    return Call(&SchedulerImpl::AttachReceiver, id, receiver);
  }
  result_t DetachReceiver(const schedule_receiver_id_t& id) override {
    return Call(&SchedulerImpl::DetachReceiver, id);
  }
  result_t GetReceivers(vector_t<schedule_receiver_id_t>* ids) override {
    return Call(&SchedulerImpl::GetReceivers, ids);
  }
  result_t GetReceiver(const schedule_receiver_id_t& id, IScheduleReceiver** receiver) override {
    return Call(&SchedulerImpl::GetReceiver, id, receiver);
  }
  result_t SetSchedule(const schedule_receiver_id_t& receiver, std::uint32_t schedule_id,
                       const anyptr_t& schedule) override {
    return Call(&SchedulerImpl::SetSchedule, receiver, schedule_id, schedule);
  }
  result_t RemoveSchedule(const schedule_receiver_id_t& receiver,
                          std::uint32_t schedule_id) override {
    return Call(&SchedulerImpl::RemoveSchedule, receiver, schedule_id);
  }
  result_t GetSchedule(const schedule_receiver_id_t& receiver, std::uint32_t schedule_id,
                       anyptr_t* schedule) override {
    return Call(&SchedulerImpl::GetSchedule, receiver, schedule_id, schedule);
  }
  result_t GetSchedules(const schedule_receiver_id_t& receiver,
                        vector_t<ScheduleDescriptor>* schedules) override {
    return Call(&SchedulerImpl::GetSchedules, receiver, schedules);
  }
  result_t StartScheduling() override { return Call(&SchedulerImpl::StartScheduling); }
  result_t StopScheduling() override { return Call(&SchedulerImpl::StopScheduling); }
  result_t PumpScheduleEvents() override { return Call(&SchedulerImpl::PumpScheduleEvents); }

  result_t Construct(const SchedulerSettings* settings) override {
    return Call(&SchedulerImpl::Construct, settings);
  }
  result_t SetSettings(const SchedulerSettings* settings) override {
    return Call(&SchedulerImpl::SetSettings, settings);
  }
  result_t GetSettings(SchedulerSettings* settings) override {
    return Call(&SchedulerImpl::GetSettings, settings);
  }

  result_t GetNextFireTime(datetime_t from, const ScheduleConditions* conditions,
                           datetime_t* next) override {
    return Call(&SchedulerImpl::GetNextFireTime, from, conditions, next);
  }

  result_t Shutdown() override;

 private:
  static constexpr std::uint32_t kClosed = 0x80000000;

  template <class Operation, class... Arguments>
  result_t Call(Operation operation, const Arguments&... arguments) {
    result_t result = eInvalidState;
    if ((calls_.fetch_add(1) & kClosed) == 0) {
      result = Guarded(tracer(), nullptr, [&] { return ((*impl_).*operation)(arguments...); });
    }
    if (calls_.fetch_sub(1) == kClosed + 1) calls_.notify_all();
    return result;
  }

  std::shared_ptr<SchedulerImpl> impl_;
  std::atomic<std::uint32_t> calls_{0};  // in progress; kClosed is added when it is shut down
};

}  // namespace oxu::scheduler
