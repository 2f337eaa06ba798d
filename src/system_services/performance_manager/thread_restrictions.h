// A thread's lowered priorities. Its own ones are kept once, however many restrictions overlap, and
// come back with the end of the last one. Any thread may call it.
#pragma once

#include <cstdint>
#include <memory>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/machine/priorities.h"
#include "platform/threads/critical_section.h"

namespace oxu {

inline constexpr char kPerformanceTag[] = "perf\t";

class ThreadRestrictions {
 public:
  // Of the calling thread; none is applied yet.
  explicit ThreadRestrictions(ITracer* tracer) : tracer_(tracer), thread_(CallingThread()) {}
  ThreadRestrictions(const ThreadRestrictions&) = delete;
  ThreadRestrictions& operator=(const ThreadRestrictions&) = delete;
  // Leaves the priorities as they are, for the thread's other restrictions to put back.
  ~ThreadRestrictions();

  bool IsOfCallingThread() const { return thread_->priorities.IsCallingThread(); }

  // Succeeds when at least one priority could be lowered.
  result_t Apply();
  // Unless others restrict the thread, it has its own priorities afterwards, even if somebody has
  // changed them meanwhile.
  result_t Leave();
  // Removes them now, or at the end of the thread's freeze.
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

  // What all restrictions of one thread share.
  struct Thread {
    const platform::ThreadPriorities priorities;

    platform::CriticalSection section;
    std::uint32_t lowered = 0;
    Priorities own;  // before they were lowered
    int restrictions = 0;
    int freezes = 0;
    bool removal_planned = false;
  };
  static std::shared_ptr<Thread> CallingThread();

  // These are called in the thread's section.
  void Withdraw();
  result_t RestoreUnlessRestricted();
  result_t Restore(std::uint32_t flags);
  result_t Read(Priorities* priorities) const;

  result_t CheckCpu(const char* action, platform::Error error) const;
  result_t CheckIoSet(platform::Error error) const;
  result_t Report(const char* message, result_t result = sOk) const;

  const ObjectPtr<ITracer> tracer_;
  const std::shared_ptr<Thread> thread_;
  bool applied_ = false;
  bool frozen_ = false;
};

}  // namespace oxu
