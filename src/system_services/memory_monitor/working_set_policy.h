// When to trim: learns the usual size of the process (the base) and a limit from its samples.
// Times are milliseconds, and 0 is no time.
#pragma once

#include <cstdint>

#include <oxu/system_services/memory_monitor.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

inline constexpr char kMemoryMonitorTag[] = "memmon\t";

struct ProcessSample {
  std::uint64_t time = 0;
  std::uint64_t processor_time = 0;  // in 100 nanoseconds
  std::uint64_t cpu_percent = 0;     // of all processors, since the sample before
  std::uint64_t size = 0;
};

class WorkingSetPolicy {
 public:
  class Process {
   public:
    // Whether the system has been up and awake long enough for sizes to mean something.
    virtual bool HasSettled() = 0;
    // Calls OnTrimmed when it succeeds.
    virtual void Trim() = 0;

   protected:
    ~Process() = default;
  };

  WorkingSetPolicy(TracerRef tracer, std::uint64_t now) : tracer_(tracer), last_trim_(now) {}

  void Judge(const ProcessSample& sample, const MemoryMonitorSettings& settings, Process& process);
  void OnTrimmed(std::uint64_t now) { last_trim_ = now; }

 private:
  struct Statistics {
    void Add(std::uint64_t value);

    std::uint64_t current = 0;
    std::uint64_t minimum = 0;
    std::uint64_t maximum = 0;
    std::uint64_t average = 0;
    double sum = 0;
    std::uint64_t count = 0;
  };

  void Learn(const ProcessSample& sample);
  void TraceDetails(const ProcessSample& sample);
  void LowerLimit();
  void RaiseLimit();
  std::uint64_t Step(std::uint64_t gap, std::uint64_t granularity) const;
  std::uint64_t Since(std::uint64_t time) const;

  TracerRef tracer_;
  Statistics size_, base_, limit_;
  std::uint64_t now_ = 0;  // of the latest sample
  std::uint64_t last_trim_;
  std::uint64_t idle_since_ = 0;
  std::uint64_t over_limit_since_ = 0;
  std::uint64_t last_lowering_ = 0;
  std::uint64_t last_details_ = 0;
};

}  // namespace oxu
