#include "oxu/services/scheduler/scheduler_impl.h"

#include <algorithm>
#include <utility>

#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/services/metainfo/static_metainfo_provider.h"
#include "oxu/services/scheduler/windows.h"
#include "oxu/threading/thread_pool/thread_pool1.h"

namespace oxu::scheduler {
namespace {

constexpr char kCaught[] = "excp\tException in component method: ";

constexpr std::uint64_t kSaveInterval = 60 * datetime::kSecond;

duration_t MillisecondsUntil(std::uint64_t ticks) {
  constexpr std::uint64_t kUnit = datetime::kMillisecond;
  constexpr std::uint64_t kLongest = 0xFFFFFFFF;
  return static_cast<duration_t>(std::min((ticks + kUnit - 1) / kUnit, kLongest));
}

std::uint64_t Uptime() { return platform::UptimeTicks(); }

}  // namespace

// What the timer runs.
class SchedulerImpl::TimerTask : public Implements<IRunnable> {
 public:
  TimerTask(SchedulerImpl& scheduler, void (*process)(SchedulerImpl&))
      : tracer_(scheduler.tracer()), scheduler_(scheduler.weak_from_this()), process_(process) {}

  result_t Run(void*) override {
    const std::shared_ptr<SchedulerImpl> scheduler = scheduler_.lock();
    if (!scheduler) {
      Trace(tracer_, kTraceError) << "Impossible: parent is not set in scheduler task - skip";
      return sOk;
    }
    return Guarded(tracer_, kCaught, [&] { process_(*scheduler); });
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const std::weak_ptr<SchedulerImpl> scheduler_;
  void (*const process_)(SchedulerImpl&);
};

// What the pool runs for one schedule. If the pool drops it, the schedule goes on without it.
class SchedulerImpl::CallbackTask : public Implements<IRunnable> {
 public:
  CallbackTask(SchedulerImpl& scheduler, const FiredSchedule& fired)
      : tracer_(scheduler.tracer()), scheduler_(scheduler.weak_from_this()), fired_(fired) {}
  ~CallbackTask() {
    if (has_run_) return;
    if (const auto scheduler = scheduler_.lock()) {
      Guarded(tracer_, kCaught, [&] { scheduler->FailSchedule(fired_); });
    }
  }

  result_t Run(void*) override {
    has_run_ = true;
    const std::shared_ptr<SchedulerImpl> scheduler = scheduler_.lock();
    if (!scheduler) {
      Trace(tracer_, kTraceError)
          << "Impossible: parent is not set in scheduler event processing task - so it's aborted.";
      return sOk;
    }
    return Guarded(tracer_, kCaught, [&] {
      scheduler->ProcessSchedule(fired_);
      scheduler->Reschedule(Pumping::kNotNow);
    });
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const std::weak_ptr<SchedulerImpl> scheduler_;
  const FiredSchedule fired_;
  bool has_run_ = false;
};

SchedulerImpl::SchedulerImpl(IServiceLocator* locator)
    : ObjectBase(locator),
      tracer_(MakePrefixTracer("sched", tracer())),
      schedules_(tracer_, datetime::Current()),
      receivers_(tracer_),
      next_save_(Uptime() + kSaveInterval),
      store_(tracer_) {
  Trace(tracer_, kTraceDebug) << "oxu::scheduler::SchedulerImpl::SchedulerImpl";
}

result_t SchedulerImpl::Load() {
  timer_task_ = Object<TimerTask>::New(
      *this, [](SchedulerImpl& scheduler) { scheduler.ProcessEventsByTimer(); });
  save_task_ =
      Object<TimerTask>::New(*this, [](SchedulerImpl& scheduler) { scheduler.SaveInTime(); });

  ObjectPtr<IPersistentStorage> storage;
  result_t result = GetInterface(GetServiceLocator(), storage);
  if (Failed(result)) {
    return Fail(result, "GetInterface(GetServiceLocator(), storage.Ref())",
                "Cannot get IPersistentStorage interface");
  }
  // The locator's serializer may not know the records of schedules.
  const auto records = Object<ScheduleMetaInfoProvider>::New(GetServiceLocator());
  result = Object<StorageSerializer>::CreateInstance(GetServiceLocator(), serializer_,
                                                     records.get(), true, nullptr);
  if (Failed(result)) {
    return Fail(result, "GetInterface(GetServiceLocator(), serialize.Ref())",
                "Cannot get IStorageSerializer interface");
  }
  std::vector<ScheduleEntry> entries;
  result = store_.Load(storage.get(), serializer_.get(), &entries);
  if (Failed(result)) {
    return Fail(result, "m_schedules.LoadFromStorage(storage, serialize)",
                "Cannot load schedules from persistent storage");
  }
  schedules_.Restore(std::move(entries), datetime::Current());
  return sOk;
}

void SchedulerImpl::FinalRelease() {
  Trace(tracer_, kTraceDebug) << "oxu::scheduler::SchedulerImpl::FinalRelease";
  ObjectPtr<ITimer> timer;
  {
    const std::lock_guard guard(state_mutex_);
    stopped_ = true;
    timer = timer_;
  }
  StopScheduling();
  if (timer) {
    timer->CancelAndWait(timer_task_.get());
    timer->CancelAndWait(save_task_.get());
  }
  Save();
  Trace(tracer_, kTraceDebug) << "oxu::scheduler::SchedulerImpl::FinalRelease exit";
}

result_t SchedulerImpl::Construct(const SchedulerSettings* settings) {
  const result_t result = StoreSettings(settings, "oxu::scheduler::SchedulerImpl::Construct");
  if (Succeeded(result)) Reschedule(Pumping::kAllowed);
  return result;
}

result_t SchedulerImpl::SetSettings(const SchedulerSettings* settings) {
  return StoreSettings(settings, "oxu::scheduler::SchedulerImpl::SetSettings");
}

result_t SchedulerImpl::StoreSettings(const SchedulerSettings* settings, const char* name) {
  if (!settings) return eInvalidArgument;
  Trace(tracer_, kTraceInfo) << name << ": async=" << settings->asyncConcurrentSchedulesProcessing;
  const std::lock_guard guard(state_mutex_);
  settings_ = *settings;
  return sOk;
}

result_t SchedulerImpl::GetSettings(SchedulerSettings* settings) {
  if (!settings) return eInvalidArgument;
  const std::lock_guard guard(state_mutex_);
  *settings = settings_;
  return sOk;
}

result_t SchedulerImpl::StartScheduling() {
  Trace(tracer_, kTraceInfo) << "oxu::scheduler::SchedulerImpl::StartScheduling";
  {
    const std::lock_guard guard(state_mutex_);
    started_ = true;
  }
  Reschedule(Pumping::kNotNow);
  return sOk;
}

result_t SchedulerImpl::StopScheduling() {
  constexpr char kName[] = "oxu::scheduler::SchedulerImpl::StopScheduling";
  Trace(tracer_, kTraceInfo) << kName;
  {
    const std::lock_guard guard(state_mutex_);
    started_ = false;
    if (timer_) timer_->Cancel(timer_task_.get());
    timer_is_set_ = false;
  }
  ObjectPtr<IThreadPool1> pool;
  {
    const std::lock_guard guard(pool_mutex_);
    pool = pool_;
  }
  if (!pool) {
    Trace(tracer_, kTraceInfo) << kName << ": thread pool is not initialized, returning";
    return sOk;
  }
  if (const result_t result = pool->CancelAllTasks(); Failed(result)) {
    Trace(tracer_, kTraceWarning) << kName << ": m_threadPool->CancelAllTasks() failed, res = "
                                  << ResultCodeWithText{result};
  }
  if (const result_t result = pool->WaitForAllTasks(); Failed(result)) {
    Trace(tracer_, kTraceWarning) << kName << ": m_threadPool->WaitForAllTasks() failed, res = "
                                  << ResultCodeWithText{result};
  }
  return sOk;
}

result_t SchedulerImpl::AttachReceiver(const schedule_receiver_id_t& id,
                                       IScheduleReceiver* receiver) {
  if (!receiver) {
    return Fail(eInvalidArgument, "m_receivers.AttachReceiver(receiverId, receiver)");
  }
  receivers_.Attach(id, receiver);
  schedules_.OnReceiverAttached(id, datetime::Current());
  Reschedule(Pumping::kAllowed);
  return sOk;
}

result_t SchedulerImpl::DetachReceiver(const schedule_receiver_id_t& id) {
  const result_t result = receivers_.Detach(id);
  if (Failed(result)) return Fail(result, "m_receivers.DetachReceiver(receiverId)");
  Reschedule(Pumping::kAllowed);
  return sOk;
}

result_t SchedulerImpl::GetReceivers(vector_t<schedule_receiver_id_t>* ids) {
  if (!ids) return eInvalidArgument;
  receivers_.GetIds(ids);
  return sOk;
}

result_t SchedulerImpl::GetReceiver(const schedule_receiver_id_t& id,
                                    IScheduleReceiver** receiver) {
  if (!receiver) return eInvalidArgument;
  *receiver = receivers_.Find(id).relinquish();
  if (!*receiver) {
    Trace(tracer_, kTraceInfo) << "get receiver: " << ReceiverText{id} << " = <not found>";
    return eNotFound;
  }
  Trace(tracer_, kTraceInfo) << "get receiver: " << ReceiverText{id} << " = " << *receiver;
  return sOk;
}

result_t SchedulerImpl::SetSchedule(const schedule_receiver_id_t& receiver,
                                    std::uint32_t schedule_id, const anyptr_t& schedule) {
  const result_t result = schedules_.Set({receiver, schedule_id}, schedule, datetime::Current());
  if (Failed(result)) {
    return Fail(result, "m_schedules.SetSchedule(receiverId, scheduleId, schedule)");
  }
  Reschedule(Pumping::kAllowed);
  return sOk;
}

result_t SchedulerImpl::RemoveSchedule(const schedule_receiver_id_t& receiver,
                                       std::uint32_t schedule_id) {
  const result_t result = schedules_.Remove({receiver, schedule_id});
  if (Failed(result)) {
    return Fail(result, "m_schedules.RemoveSchedule(receiverId, scheduleId)");
  }
  Reschedule(Pumping::kAllowed);
  return sOk;
}

result_t SchedulerImpl::GetSchedule(const schedule_receiver_id_t& receiver,
                                    std::uint32_t schedule_id, anyptr_t* schedule) {
  return schedule ? schedules_.Get({receiver, schedule_id}, schedule) : eInvalidArgument;
}

result_t SchedulerImpl::GetSchedules(const schedule_receiver_id_t& receiver,
                                     vector_t<ScheduleDescriptor>* schedules) {
  if (!schedules) return eInvalidArgument;
  schedules_.GetAllOf(receiver, schedules);
  return sOk;
}

result_t SchedulerImpl::GetNextFireTime(datetime_t from, const ScheduleConditions* conditions,
                                        datetime_t* next) {
  if (!conditions || !next) return eInvalidArgument;
  return TestWindow(*conditions, WallClock::Utc(), from, next);
}

// After every change. Without the timer, what is due is delivered at once.
void SchedulerImpl::Reschedule(Pumping pumping) {
  bool is_due = false;
  {
    const std::lock_guard guard(state_mutex_);
    if (stopped_) return;
    const datetime_t nearest = schedules_.GetNearestTime();
    const bool has_moved = std::exchange(next_fire_time_, nearest) != nearest;
    if (!started_) {
      is_due = has_moved && nearest <= datetime::Current();
    } else if (has_moved || !timer_is_set_) {
      SetTimer();
    }
  }
  if (is_due && pumping == Pumping::kAllowed) PumpScheduleEvents();
  SaveInTime();
}

// Null when the host has none.
ITimer* SchedulerImpl::GetTimer() {
  if (!timer_) GetInterface(GetServiceLocator(), timer_);
  return timer_.get();
}

void SchedulerImpl::SetTimer() {
  constexpr duration_t kSoonest = 100;
  constexpr duration_t kLatest = 60'000;  // then to look whether a clock was set

  if (!GetTimer()) {
    Trace(tracer_, kTraceError) << "Cannot get ITimer interface";
    return;
  }
  if (!next_fire_time_.IsValid()) {
    Trace(tracer_, kTraceInfo) << "No next fire time - timer is not set";
    if (std::exchange(timer_is_set_, false)) timer_->Cancel(timer_task_.get());
    return;
  }
  const datetime_t now = datetime::Current();
  const duration_t delay =
      next_fire_time_ <= now
          ? kSoonest
          : std::clamp(MillisecondsUntil(next_fire_time_.ticks - now.ticks), kSoonest, kLatest);
  timer_is_set_ = Succeeded(timer_->Set(timer_task_.get(), delay));
  if (!timer_is_set_) Trace(tracer_, kTraceError) << "Cannot set timer";
}

void SchedulerImpl::ProcessEventsByTimer() {
  Trace(tracer_, kTraceDebug) << "oxu::scheduler::SchedulerTimerTask::Run";
  {
    const std::lock_guard guard(state_mutex_);
    timer_is_set_ = false;
  }
  if (schedules_.HasDue(datetime::Current())) {
    PumpScheduleEvents();
  } else {
    Reschedule(Pumping::kNotNow);
  }
  Trace(tracer_, kTraceDebug) << "oxu::scheduler::SchedulerTimerTask::Run exit";
}

// One thread at a time delivers. Who comes meanwhile, also a receiver that is called, leaves a
// request for another round.
result_t SchedulerImpl::PumpScheduleEvents() {
  Trace(tracer_, kTraceInfo) << "oxu::scheduler::SchedulerImpl::PumpScheduleEvents try to enter";
  if (pump_requests_.fetch_add(1) != 0) return sOk;
  std::uint32_t answered;
  do {
    answered = pump_requests_;
    Guarded(tracer(), kCaught, [this] { Pump(); });
  } while (!pump_requests_.compare_exchange_strong(answered, 0));
  Reschedule(Pumping::kNotNow);
  return sOk;
}

void SchedulerImpl::Pump() {
  if (stopped_) return;
  SchedulerSettings settings;
  GetSettings(&settings);
  if (settings.asyncConcurrentSchedulesProcessing) return PumpInPool();
  for (const FiredSchedule& fired : schedules_.TakeDue(datetime::Current())) {
    if (stopped_) return;
    if (schedules_.IsAllowed(fired, datetime::Current())) {
      ProcessSchedule(fired);
    } else {
      FailSchedule(fired);
    }
  }
}

void SchedulerImpl::PumpInPool() {
  const ObjectPtr<IThreadPool1> pool = GetPool();
  if (!pool) {
    Trace(tracer_, kTraceError)
        << "oxu::scheduler::SchedulerImpl::PumpScheduleEvents: CreateThreadPool() failed";
    return;
  }
  for (const FiredSchedule& fired : schedules_.TakeDue(datetime::Current())) {
    ObjectPtr<CallbackTask> task;
    try {
      task = Object<CallbackTask>::New(*this, fired);
    } catch (const std::bad_alloc&) {
      Fail(eOutOfMemory, "!!task ? (result_t)oxu::sOk : (result_t)oxu::eOutOfMemory",
           "Cannot create SchedulerCallbackTask instance");
      FailSchedule(fired);
      continue;
    }
    constexpr std::int32_t kPriority = 0;
    const result_t result = pool->AddTask(task.get(), kPriority);
    if (Failed(result)) {
      Fail(result, "pool->AddTask(task)", "Cannot add task to the thread pool");
    }
  }
}

void SchedulerImpl::ProcessSchedule(const FiredSchedule& fired) {
  Trace(tracer_, kTraceDebug) << "oxu::scheduler::SchedulerImpl::ProcessSchedule: schedule "
                              << fired.key;
  const ObjectPtr<IScheduleReceiver> receiver = receivers_.Find(fired.key.receiver);
  if (!receiver) return FailSchedule(fired);
  if (!schedules_.OnDelivery(fired, datetime::Current())) return;
  const result_t result =
      Guarded(tracer(), kCaught, [&] { return receiver->OnSchedule(fired.key.schedule); });
  if (Succeeded(result)) return;
  Trace(tracer_, kTraceInfo) << "schedule " << fired.key << " processing returns error 0x"
                             << Hex(result);
}

void SchedulerImpl::FailSchedule(const FiredSchedule& fired) {
  const schedule_receiver_id_t& id = fired.key.receiver;
  const bool has_receiver = receivers_.Find(id) != nullptr;
  schedules_.OnFailure(fired, has_receiver, datetime::Current());
  // It may have come before the schedule began to wait for it.
  if (!has_receiver && receivers_.Find(id)) {
    schedules_.OnReceiverAttached(id, datetime::Current());
  }
}

// Null when it can't be made.
ObjectPtr<IThreadPool1> SchedulerImpl::GetPool() {
  const std::lock_guard guard(pool_mutex_);
  if (pool_) return pool_;
  ObjectPtr<ThreadPool1> pool;
  result_t result = Object<ThreadPool1>::CreateInstance(GetServiceLocator(), pool);
  if (Failed(result)) {
    Fail(result, "failed to create ThreadPool1 instance");
    return nullptr;
  }
  const ThreadPoolParams settings{.MaximumThreads = 64, .TasksQueueMaxLen = 0x1000000};
  result = pool->Construct(&settings);
  if (Failed(result)) {
    Fail(result, "failed to initialize ThreadPool1 instance");
    return nullptr;
  }
  pool_ = std::move(pool);
  return pool_;
}

// Saves what has changed, or sees to it that this is done when it is time.
void SchedulerImpl::SaveInTime() {
  bool is_time;
  {
    const std::lock_guard guard(state_mutex_);
    const std::uint64_t now = Uptime();
    is_time = now >= next_save_;
    if (is_time) next_save_ = now + kSaveInterval;
  }
  if (is_time) Save();
  const std::lock_guard guard(state_mutex_);
  if (stopped_ || !schedules_.HasChanged() || !GetTimer()) return;
  const std::uint64_t now = Uptime();
  timer_->Set(save_task_.get(), next_save_ <= now ? 0 : MillisecondsUntil(next_save_ - now));
}

void SchedulerImpl::Save() {
  const std::lock_guard guard(save_mutex_);
  const std::optional<std::vector<ScheduleEntry>> entries = schedules_.TakeChanged();
  if (!entries) return;
  ObjectPtr<IPersistentStorage> storage;
  result_t result = GetInterface(GetServiceLocator(), storage);
  if (Failed(result)) {
    Fail(result, "GetInterface(GetServiceLocator(), storage.Ref())",
         "Cannot get IPersistentStorage interface");
  } else {
    result = store_.Save(storage.get(), serializer_.get(), *entries);
    if (Failed(result)) {
      Fail(result, "m_schedules.SaveToStorage(storage, serialize)",
           "Cannot save schedules to persistent storage");
    }
  }
  if (Failed(result)) schedules_.MarkChanged();
}

// Traces a failure and answers it.
result_t SchedulerImpl::Fail(result_t result, const char* expression, const char* message,
                             SourcePosition at) const {
  Trace(tracer_, kTraceError) << CheckFailureLocation{at.file, at.line, expression,
                                                      "OXU_SUCCEEDED(_result)"}
                              << "result = " << ResultCodeWithText{result} << " " << message;
  return result;
}

}  // namespace oxu::scheduler
