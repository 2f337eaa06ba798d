// Samples the process on a timer, and trims it when the policy says so.
#pragma once

#include <mutex>
#include <optional>

#include <oxu/system_services/memory_monitor.h>
#include <oxu/threading/timer.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "platform/machine/process_meter.h"
#include "platform/threads/critical_section.h"
#include "system_services/memory_monitor/working_set_policy.h"

namespace oxu {

class MemoryMonitorImpl
    : public ObjectBase,
      public Implements<IMemoryMonitor, IMemoryMonitorSettings, IMemoryMonitorSettings2>,
      public ThreadOwner,
      private WorkingSetPolicy::Process {
 public:
  explicit MemoryMonitorImpl(IServiceLocator* locator,
                             platform::ProcessMeter& meter = platform::OwnProcessMeter());
  ~MemoryMonitorImpl();

  result_t SetActive(bool active) override;
  result_t IsActive(bool* active) override;
  result_t GetWorkingSetSize(std::uint64_t* bytes) override;
  result_t TrimWorkingSet() override;
  result_t FlushModifiedPages() override;

  result_t SetSettings(const MemoryMonitorSettings& settings) override;
  result_t GetSettings(MemoryMonitorSettings* settings) override;

 private:
  class TickTask;

  result_t Start();
  void Stop();
  void Tick();
  bool Sample();

  bool HasSettled() override;
  void Trim() override { TrimWorkingSet(); }

  platform::ProcessMeter& meter_;
  const ObjectPtr<IRunnable> tick_;

  // Held, before the section, by whoever sets or cancels the timer. A tick never takes it, so it
  // can be awaited under it.
  std::mutex control_;

  platform::CriticalSection section_;
  MemoryMonitorSettings settings_;
  ObjectPtr<ITimer> timer_;  // while active; changed under both locks
  std::optional<ProcessSample> sample_;
  WorkingSetPolicy policy_;
};

}  // namespace oxu
