#include "system_services/drives/service/connect_events.h"

#include <atomic>
#include <mutex>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/time/clock.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {

// What the host and the timer hold in place of the service, which they thus don't keep alive.
class DriveConnectEventsTask : public ObjectBase,
                               public Implements<IDeviceChangeEventsSink, IRunnable> {
 public:
  DriveConnectEventsTask(IServiceLocator* locator, DriveConnectEvents& owner)
      : ObjectBase(locator), owner_(owner) {
    if (const result_t result = GetInterface(locator, timer_); Failed(result)) {
      DriveTrace(tracer(), kTraceError)
          << "ITimer is not available: " << ResultCodeWithText{result};
      ThrowIfFailed(eNotSupported);
    }
  }

  result_t OnDeviceChange() override {
    constexpr duration_t kTimeToSettle = 3000;
    DriveTrace(tracer(), kTraceInfo) << "OnDeviceChange event";
    const std::lock_guard lock(mutex_);
    // An older plan is lost: the timer's pool had no room for it.
    const bool is_planned =
        planned_at_ != kNever && Stopwatch(planned_at_).ElapsedMilliseconds() < 2 * kTimeToSettle;
    if (!timer_ || is_planned) return sOk;
    planned_at_ = GetPerformanceCounter();
    const result_t result = timer_->Set(this, kTimeToSettle);
    if (Succeeded(result)) return sOk;
    planned_at_ = kNever;
    return result;
  }

  result_t Run(void*) override {
    planned_at_ = kNever;  // a change from now on may be missed by the look that follows
    return Guarded(tracer(), kDriveTag, [this] { owner_.SendDriveConnectEvents(); });
  }

  // The owner is left alone from then on, even if the host still tells of a change.
  void Stop() {
    std::unique_lock lock(mutex_);
    const ObjectPtr<ITimer> timer = std::move(timer_);
    lock.unlock();
    timer->CancelAndWait(this);
  }

 private:
  static constexpr std::uint64_t kNever = 0;

  DriveConnectEvents& owner_;
  std::mutex mutex_;
  ObjectPtr<ITimer> timer_;
  std::atomic<std::uint64_t> planned_at_{kNever};
};

DriveConnectEvents::DriveConnectEvents(IServiceLocator* locator, TracerRef tracer,
                                       DriveCache& cache)
    : tracer_(tracer), cache_(cache), task_(Object<DriveConnectEventsTask>::New(locator, *this)) {
  if (Failed(GetInterface(locator, changes_))) {
    DriveTrace(tracer_, kTraceNotable) << "Getting IDeviceChangeEventsSubscription failed, run "
                                          "without subscribe to DeviceChangeEvents";
  } else if (const result_t result = changes_->Subscribe(task_.get()); Failed(result)) {
    DriveTrace(tracer_, kTraceError)
        << "Subscribe to DeviceChangeEvents failed: " << ResultCodeWithText{result};
    task_->Stop();
    ThrowIfFailed(result);
  }
}

DriveConnectEvents::~DriveConnectEvents() {
  if (const result_t result = changes_ ? changes_->Unsubscribe(task_.get()) : sOk; Failed(result)) {
    DriveTrace(tracer_, kTraceError)
        << "Unubscribe to DeviceChangeEvents failed: " << ResultCodeWithText{result};
  }
  task_->Stop();
}

result_t DriveConnectEvents::Subscribe(IDriveConnectEventsSink* sink) {
  if (!changes_) return eUnspecified;
  if (!sink) return eInvalidArgument;
  cache_.ExpectChanges();
  subscribers_.Add(sink);
  return sOk;
}

result_t DriveConnectEvents::Unsubscribe(IDriveConnectEventsSink* sink) {
  if (!changes_) return eUnspecified;
  return subscribers_.Remove(sink) ? sOk : eNotFound;
}

// The timer never runs two at a time, so the events keep their order without a lock.
void DriveConnectEvents::SendDriveConnectEvents() {
  DriveTrace(tracer_, kTraceInfo) << "SendDriveConnectEvents: Search connected/disconnected drives";
  const DriveChanges changes = cache_.FindChanges();
  for (const ObjectPtr<IDriveConnectEventsSink>& sink : subscribers_.GetSnapshot()) {
    for (const string_t& descriptor : changes.disconnected) {
      DriveTrace(tracer_, kTraceInfo) << "Drive disconnected: " << descriptor;
      sink->OnDriveDisconnected(&descriptor);
    }
    for (const string_t& descriptor : changes.connected) {
      DriveTrace(tracer_, kTraceInfo) << "Drive connected: " << descriptor;
      sink->OnDriveConnected(&descriptor);
    }
  }
}

}  // namespace oxu::drives
