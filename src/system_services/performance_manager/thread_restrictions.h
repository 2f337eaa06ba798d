// The lowered priorities of one thread, and what they were before. Any thread may call it.
#pragma once

#include <cstdint>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/machine/priorities.h"
#include "platform/threads/critical_section.h"

namespace oxu {

inline constexpr char kPerformanceTag[] = "perf\t";

class ThreadRestrictions {
 public:
  // Of the calling thread; none is applied yet.
  explicit ThreadRestrictions(ITracer* tracer) : tracer_(tracer) {}

  bool IsOfCallingThread() const { return thread_.IsCallingThread(); }

  // Succeeds when at least one priority could be lowered.
  result_t Apply();
  // The thread has its former priorities afterwards, even if somebody has changed them meanwhile.
  result_t Leave();
  // Removes them now, or at the end of the freeze.
  void Disable();

  void Freeze();
  result_t EndFreeze();

 private:
  enum Flags : std::uint32_t { kCpu = 0x1, kIo = 0x2 };

  struct Priorities {
    int cpu = 0;
    int io = 0;
    bool operator==(const Priorities&) const = default;
  };

  result_t Remove();
  result_t Restore(std::uint32_t flags);
  result_t Read(Priorities* priorities) const;

  result_t CheckCpu(const char* action, platform::Error error) const;
  result_t CheckIoSet(platform::Error error) const;
  result_t Report(const char* message, result_t result = sOk) const;

  const ObjectPtr<ITracer> tracer_;
  const platform::ThreadPriorities thread_;

  platform::CriticalSection section_;
  std::uint32_t applied_ = 0;
  Priorities saved_;
  bool frozen_ = false;
  bool removal_planned_ = false;
};

}  // namespace oxu
