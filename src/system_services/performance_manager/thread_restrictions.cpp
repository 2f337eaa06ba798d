#include "system_services/performance_manager/thread_restrictions.h"

#include <ios>
#include <utility>

#include "oxu/runtime/sync/guards.h"

namespace oxu {

result_t ThreadRestrictions::Apply() {
  const CriticalSectionGuard guard(section_);
  Report("Applying performance restrictions to the thread");
  if (const result_t result = Read(&saved_); Failed(result)) return result;
  if (Succeeded(CheckCpu("set", thread_.LowerCpu()))) applied_ |= kCpu;
  if (Succeeded(CheckIoSet(thread_.LowerIo()))) applied_ |= kIo;
  if (applied_) return Report("Performance restrictions applied");
  return Report("Failed to apply performance restrictions to the thread", eUnspecified);
}

result_t ThreadRestrictions::Leave() {
  const CriticalSectionGuard guard(section_);
  Priorities actual;
  if (applied_ || Failed(Read(&actual)) || actual == saved_) return Remove();

  Trace(tracer_, kTraceError) << kPerformanceTag << "Expected IO priority: " << saved_.io
                              << ", CPU priority: " << saved_.cpu
                              << ". Actual IO priority: " << actual.io
                              << ", CPU priority: " << actual.cpu << ", priority class: 0x"
                              << std::hex << platform::ProcessPriorityClass() << " for thread: 0x"
                              << thread_.id();
  Trace(tracer_, kTraceError)
      << kPerformanceTag
      << "Unexpected thread priorities are met on Leave(), restoring expected values, thread: 0x"
      << std::hex << thread_.id();
  return Restore(kCpu | kIo);
}

void ThreadRestrictions::Disable() {
  const CriticalSectionGuard guard(section_);
  if (frozen_) {
    removal_planned_ = true;
    Report("Planned to remove performance restrictions from the thread");
  } else {
    Remove();
  }
}

void ThreadRestrictions::Freeze() {
  const CriticalSectionGuard guard(section_);
  frozen_ = true;
  Trace(tracer_, kTraceInfo) << kPerformanceTag
                             << "Freeze async performance restrictions changes for the thread: 0x"
                             << std::hex << thread_.id();
}

result_t ThreadRestrictions::EndFreeze() {
  const CriticalSectionGuard guard(section_);
  frozen_ = false;
  if (!std::exchange(removal_planned_, false)) return sOk;
  Report("There were stop during revert scope");
  return Remove();
}

result_t ThreadRestrictions::Remove() {
  if (!applied_) return Report("No performance restrictions were set");
  Report("Remove performance restrictions from the thread");
  const result_t result = Restore(applied_);
  return applied_ ? result : Report("Performance restrictions removed");
}

result_t ThreadRestrictions::Restore(std::uint32_t flags) {
  if ((flags & kCpu) && Succeeded(CheckCpu("set", thread_.SetCpu(saved_.cpu)))) {
    flags &= ~kCpu;
    applied_ &= ~kCpu;
  }
  if (flags & kIo) {
    if (const result_t result = CheckIoSet(thread_.SetIo(saved_.io)); Failed(result)) return result;
    applied_ &= ~kIo;
  }
  return flags & kCpu ? eUnspecified : sOk;
}

result_t ThreadRestrictions::Read(Priorities* priorities) const {
  const result_t result = CheckCpu("get", thread_.GetCpu(&priorities->cpu));
  if (Failed(result)) return result;
  const platform::Error error = thread_.GetIo(&priorities->io);
  if (error) {
    Trace(tracer_, kTraceError) << kPerformanceTag
                                << "Failed to get thread IO priority for thread: 0x" << std::hex
                                << thread_.id() << ", ntstatus: " << std::uint32_t{error};
  }
  return Win32ErrorToResult(error);
}

result_t ThreadRestrictions::CheckCpu(const char* action, platform::Error error) const {
  const result_t result = Win32ErrorToResult(error);
  if (error) {
    Trace(tracer_, kTraceError) << kPerformanceTag << "Cannot " << action
                                << " priority for thread: 0x" << std::hex << thread_.id()
                                << " result code: " << result;
  }
  return result;
}

result_t ThreadRestrictions::CheckIoSet(platform::Error error) const {
  const result_t result = Win32ErrorToResult(error);
  if (error) {
    Trace(tracer_, kTraceError) << kPerformanceTag
                                << "Failed to set thread IO priority for thread: 0x" << std::hex
                                << thread_.id() << " ntstatus: " << std::uint32_t{error}
                                << ", converted code: " << result;
  }
  return result;
}

result_t ThreadRestrictions::Report(const char* message, result_t result) const {
  Trace line(tracer_, Failed(result) ? kTraceError : kTraceNotable);
  if (TraceStream* const stream = line.stream()) {
    *stream << kPerformanceTag << message << " [0x" << std::hex << thread_.id() << ']';
    if (Failed(result)) *stream << " (0x" << result << ')';
  }
  return result;
}

}  // namespace oxu
