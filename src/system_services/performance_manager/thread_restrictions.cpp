#include "system_services/performance_manager/thread_restrictions.h"

#include <ios>
#include <utility>

#include "oxu/runtime/sync/guards.h"

namespace oxu {

std::shared_ptr<ThreadRestrictions::Thread> ThreadRestrictions::CallingThread() {
  thread_local std::shared_ptr<Thread> thread;
  // After a fork it is still the parent's.
  if (!thread || !thread->priorities.IsCallingThread()) thread = std::make_shared<Thread>();
  return thread;
}

ThreadRestrictions::~ThreadRestrictions() {
  const CriticalSectionGuard guard(thread_->section);
  Withdraw();
  if (frozen_) --thread_->freezes;
}

result_t ThreadRestrictions::Apply() {
  const CriticalSectionGuard guard(thread_->section);
  Report("Applying performance restrictions to the thread");
  if (thread_->lowered == 0) {
    if (const result_t result = Read(&thread_->own); Failed(result)) return result;
  }
  if (Succeeded(CheckCpu("set", thread_->priorities.LowerCpu()))) thread_->lowered |= kCpu;
  if (Succeeded(CheckIoSet(thread_->priorities.LowerIo()))) thread_->lowered |= kIo;
  if (thread_->lowered == 0) {
    return Report("Failed to apply performance restrictions to the thread", eUnspecified);
  }
  applied_ = true;
  ++thread_->restrictions;
  return Report("Performance restrictions applied");
}

result_t ThreadRestrictions::Leave() {
  const CriticalSectionGuard guard(thread_->section);
  Withdraw();
  const Priorities own = thread_->own;
  Priorities actual;
  if (thread_->lowered || Failed(Read(&actual)) || actual == own) return RestoreUnlessRestricted();

  Trace(tracer_, kTraceError) << kPerformanceTag << "Expected IO priority: " << own.io
                              << ", CPU priority: " << own.cpu
                              << ". Actual IO priority: " << actual.io
                              << ", CPU priority: " << actual.cpu << ", priority class: 0x"
                              << std::hex << platform::ProcessPriorityClass() << " for thread: 0x"
                              << thread_->priorities.id();
  Trace(tracer_, kTraceError)
      << kPerformanceTag
      << "Unexpected thread priorities are met on Leave(), restoring expected values, thread: 0x"
      << std::hex << thread_->priorities.id();
  return Restore(kCpu | kIo);
}

void ThreadRestrictions::Disable() {
  const CriticalSectionGuard guard(thread_->section);
  Withdraw();
  if (thread_->freezes != 0) {
    thread_->removal_planned = true;
    Report("Planned to remove performance restrictions from the thread");
  } else {
    RestoreUnlessRestricted();
  }
}

void ThreadRestrictions::Freeze() {
  const CriticalSectionGuard guard(thread_->section);
  if (!std::exchange(frozen_, true)) ++thread_->freezes;
  Trace(tracer_, kTraceInfo) << kPerformanceTag
                             << "Freeze async performance restrictions changes for the thread: 0x"
                             << std::hex << thread_->priorities.id();
}

result_t ThreadRestrictions::EndFreeze() {
  const CriticalSectionGuard guard(thread_->section);
  if (!std::exchange(frozen_, false) || --thread_->freezes != 0) return sOk;
  if (!std::exchange(thread_->removal_planned, false)) return sOk;
  Report("There were stop during revert scope");
  return RestoreUnlessRestricted();
}

void ThreadRestrictions::Withdraw() {
  if (std::exchange(applied_, false)) --thread_->restrictions;
}

result_t ThreadRestrictions::RestoreUnlessRestricted() {
  if (thread_->lowered == 0) return Report("No performance restrictions were set");
  Report("Remove performance restrictions from the thread");
  const result_t result = thread_->restrictions == 0 ? Restore(thread_->lowered) : sOk;
  return Failed(result) ? result : Report("Performance restrictions removed");
}

result_t ThreadRestrictions::Restore(std::uint32_t flags) {
  if ((flags & kCpu) && Succeeded(CheckCpu("set", thread_->priorities.SetCpu(thread_->own.cpu)))) {
    flags &= ~kCpu;
    thread_->lowered &= ~kCpu;
  }
  if (flags & kIo) {
    const result_t result = CheckIoSet(thread_->priorities.SetIo(thread_->own.io));
    if (Failed(result)) return result;
    thread_->lowered &= ~kIo;
  }
  return flags & kCpu ? eUnspecified : sOk;
}

result_t ThreadRestrictions::Read(Priorities* priorities) const {
  const result_t result = CheckCpu("get", thread_->priorities.GetCpu(&priorities->cpu));
  if (Failed(result)) return result;
  const platform::Error error = thread_->priorities.GetIo(&priorities->io);
  if (error) {
    Trace(tracer_, kTraceError) << kPerformanceTag
                                << "Failed to get thread IO priority for thread: 0x" << std::hex
                                << thread_->priorities.id()
                                << ", ntstatus: " << std::uint32_t{error};
  }
  return Win32ErrorToResult(error);
}

result_t ThreadRestrictions::CheckCpu(const char* action, platform::Error error) const {
  const result_t result = Win32ErrorToResult(error);
  if (error) {
    Trace(tracer_, kTraceError) << kPerformanceTag << "Cannot " << action
                                << " priority for thread: 0x" << std::hex
                                << thread_->priorities.id() << " result code: " << result;
  }
  return result;
}

result_t ThreadRestrictions::CheckIoSet(platform::Error error) const {
  const result_t result = Win32ErrorToResult(error);
  if (error) {
    Trace(tracer_, kTraceError) << kPerformanceTag
                                << "Failed to set thread IO priority for thread: 0x" << std::hex
                                << thread_->priorities.id() << " ntstatus: " << std::uint32_t{error}
                                << ", converted code: " << result;
  }
  return result;
}

result_t ThreadRestrictions::Report(const char* message, result_t result) const {
  Trace line(tracer_, Failed(result) ? kTraceError : kTraceNotable);
  if (TraceStream* const stream = line.stream()) {
    *stream << kPerformanceTag << message << " [0x" << std::hex << thread_->priorities.id() << ']';
    if (Failed(result)) *stream << " (0x" << result << ')';
  }
  return result;
}

}  // namespace oxu
