/*
 * Starts the monitor and its thread on first need, gives the same one to later callers, and ends
 * it for good in Stop. The lock covers both pointers and the flag, so two first callers can't
 * start two monitors, and none starts after Stop.
 */
#include "filesystem_services/shared_file/monitor_holder.h"

#include "filesystem_services/shared_file/shared_file_trace.h"
#include "oxu/runtime/sync/guards.h"

namespace oxu {

ObjectPtr<ISharedFilesMonitor> MonitorHolder::GetMonitor(IServiceLocator* locator) {
  const CriticalSectionGuard guard(section_);
  if (monitor_ || stopped_) return monitor_;
  Guarded(locator, kSharedFileTag, [&] {
    ObjectPtr<SharedFilesMonitor> monitor;
    ThrowIfFailed(Object<SharedFilesMonitor>::CreateInstance(locator, monitor));
    ObjectPtr<IThreadProvider> thread;
    ThrowIfFailed(
        GetInterfaceOrThrow<IThreadManager>(locator)->CreateThreadProvider(0, false, thread.Ref()));
    if (!thread) ThrowCheckFailed();
    ThrowIfFailed(thread->Run(monitor.get()));
    // The fields are set only once the thread runs. A failure before that leaves them null, and
    // the next call tries again.
    monitor_ = std::move(monitor);
    thread_ = std::move(thread);
  });
  return monitor_;
}

// A subscriber that is being called may ask for the monitor, so the wait is outside the lock.
void MonitorHolder::Stop() {
  ObjectPtr<SharedFilesMonitor> monitor;
  ObjectPtr<IThreadProvider> thread;
  {
    const CriticalSectionGuard guard(section_);
    stopped_ = true;
    monitor.swap(monitor_);
    thread.swap(thread_);
  }
  // The local pointers keep the monitor and its thread object until this returns.
  if (monitor) monitor->Stop();
}

}  // namespace oxu
