#include "system_services/memory_monitor/memory_monitor_impl.h"

#include <algorithm>
#include <utility>

#include <oxu/memory/memory_cache.h>

#include "oxu/runtime/sync/guards.h"

namespace oxu {
namespace {

constexpr std::uint64_t kTicksPerMillisecond = 10'000;
constexpr std::uint64_t kSettlingTime = 600'000;

}  // namespace

// The timer keeps this alive, not the monitor, which could never die otherwise.
class MemoryMonitorImpl::TickTask : public Implements<IRunnable> {
 public:
  explicit TickTask(MemoryMonitorImpl& monitor) : monitor_(monitor) {}

  result_t Run(void*) override {
    return Guarded(monitor_.tracer(), kMemoryMonitorTag, [this] { monitor_.Tick(); });
  }

 private:
  MemoryMonitorImpl& monitor_;
};

MemoryMonitorImpl::MemoryMonitorImpl(IServiceLocator* locator, platform::ProcessMeter& meter)
    : ObjectBase(locator),
      meter_(meter),
      tick_(Object<TickTask>::New(*this)),
      policy_(tracer(), meter.Milliseconds()) {}

MemoryMonitorImpl::~MemoryMonitorImpl() { Stop(); }

result_t MemoryMonitorImpl::SetActive(bool active) {
  return Guarded(tracer(), kMemoryMonitorTag, [&] {
    if (active) return Start();
    Stop();
    return sOk;
  });
}

result_t MemoryMonitorImpl::IsActive(bool* active) {
  const CriticalSectionGuard guard(section_);
  *active = timer_ != nullptr;
  return sOk;
}

result_t MemoryMonitorImpl::GetWorkingSetSize(std::uint64_t* bytes) {
  return Guarded([&] { return meter_.GetResidentSize(bytes) ? eUnspecified : sOk; });
}

result_t MemoryMonitorImpl::TrimWorkingSet() {
  return Guarded(tracer(), kMemoryMonitorTag, [&] {
    Trace(tracer(), kTraceAlways) << kMemoryMonitorTag << "Trimming working set";
    if (ObjectPtr<IMemoryCacheManager> cache; Succeeded(GetInterface(GetServiceLocator(), cache))) {
      if (const result_t result = cache->ShrinkUsedMemory(); Failed(result)) {
        Trace(tracer(), kTraceError)
            << kMemoryMonitorTag
            << "Failed to shrink memory used by cache: " << ResultCodeWithText{result};
      }
    }
    if (meter_.Trim()) {
      Trace(tracer(), kTraceError)
          << kMemoryMonitorTag
          << "Failed to trim working set: " << ResultCodeWithText{eUnspecified};
      return eUnspecified;
    }
    const CriticalSectionGuard guard(section_);
    policy_.OnTrimmed(meter_.Milliseconds());
    return sOk;
  });
}

result_t MemoryMonitorImpl::FlushModifiedPages() {
  Trace(tracer(), kTraceInfo) << kMemoryMonitorTag << "Flushing modified pages";
  meter_.FlushModifiedPages();
  return sOk;
}

result_t MemoryMonitorImpl::SetSettings(const MemoryMonitorSettings& settings) {
  const std::lock_guard control(control_);
  {
    const CriticalSectionGuard guard(section_);
    const MemoryMonitorSettings former = std::exchange(settings_, settings);
    if (!timer_ || former.samplingPeriod == settings.samplingPeriod) return sOk;
  }
  Trace(tracer(), kTraceInfo) << kMemoryMonitorTag << "Stop timer";
  timer_->CancelAndWait(tick_.get());
  const result_t result = timer_->SetPeriodic(tick_.get(), settings.samplingPeriod);
  if (Succeeded(result)) {
    Trace(tracer(), kTraceInfo) << kMemoryMonitorTag << "Timer restarted";
    return sOk;
  }
  Trace(tracer(), kTraceError) << kMemoryMonitorTag << "Unable to restart: failed to set timer, "
                               << ResultCodeWithText{result};
  return result;
}

result_t MemoryMonitorImpl::GetSettings(MemoryMonitorSettings* settings) {
  if (!settings) return eInvalidArgument;
  const CriticalSectionGuard guard(section_);
  *settings = settings_;
  return sOk;
}

result_t MemoryMonitorImpl::Start() {
  const std::lock_guard control(control_);
  const CriticalSectionGuard guard(section_);
  if (timer_) return sOk;
  Trace(tracer(), kTraceInfo) << kMemoryMonitorTag << "Starting";

  ObjectPtr<ITimer> timer;
  result_t result = GetInterface(GetServiceLocator(), timer);
  if (Succeeded(result)) result = timer->SetPeriodic(tick_.get(), settings_.samplingPeriod);
  if (Failed(result)) {
    Trace(tracer(), kTraceError) << kMemoryMonitorTag << "Unable to start: failed to initialize";
    return result;
  }
  timer_ = std::move(timer);
  policy_ = {tracer(), meter_.Milliseconds()};
  sample_.reset();
  Sample();
  return sOk;
}

void MemoryMonitorImpl::Stop() {
  const std::lock_guard control(control_);
  if (!timer_) return;
  Trace(tracer(), kTraceInfo) << kMemoryMonitorTag << "Stopping";
  timer_->CancelAndWait(tick_.get());
  const CriticalSectionGuard guard(section_);
  timer_.reset();
  Trace(tracer(), kTraceInfo) << kMemoryMonitorTag << "Stopped";
}

void MemoryMonitorImpl::Tick() {
  const CriticalSectionGuard guard(section_);
  if (Sample()) {
    policy_.Judge(*sample_, settings_, *this);
  } else {
    Trace(tracer(), kTraceError) << kMemoryMonitorTag << "Failed to sample performance: "
                                 << ResultCodeWithText{eUnspecified};
  }
}

bool MemoryMonitorImpl::Sample() {
  ProcessSample sample{.time = meter_.Milliseconds()};
  if (meter_.GetProcessorTime(&sample.processor_time) || meter_.GetResidentSize(&sample.size)) {
    return false;
  }
  if (sample_ && sample.time == sample_->time) {  // too soon for a new figure
    sample_->size = sample.size;
    return true;
  }
  if (sample_) {
    const auto busy = (sample.processor_time - sample_->processor_time) / kTicksPerMillisecond;
    const double fraction = static_cast<double>(busy) /
                            static_cast<double>(sample.time - sample_->time) /
                            meter_.ProcessorCount();
    sample.cpu_percent = static_cast<std::uint64_t>(std::min(fraction, 1.0) * 100 + 0.5);
  }
  sample_ = sample;
  return true;
}

bool MemoryMonitorImpl::HasSettled() {
  ObjectPtr<ISystemUptime> uptime;
  std::uint64_t since_start, since_resume;
  if (Failed(GetInterface(GetServiceLocator(), uptime)) ||
      Failed(uptime->GetTimeSinceStart(&since_start)) ||
      Failed(uptime->GetTimeSinceResume(&since_resume))) {
    return true;
  }
  const std::uint64_t awake = (since_resume ? since_resume : since_start) / kTicksPerMillisecond;
  if (awake >= kSettlingTime) return true;
  Trace(tracer(), kTraceAlways) << kMemoryMonitorTag
                                << "Not enough time passed since OS resume / reboot: " << awake
                                << " ms";
  return false;
}

}  // namespace oxu
