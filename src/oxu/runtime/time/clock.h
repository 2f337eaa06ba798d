// What time it is, and how long something takes.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/datetime.h>

#include "platform/process/clock.h"

namespace oxu {
namespace datetime {

// Steps when the system's clock is set; a Stopwatch does not.
inline datetime_t Current() { return {platform::SystemTicks()}; }

}  // namespace datetime

// The reading of a clock that never steps back.
inline std::uint64_t GetPerformanceCounter() { return platform::MonotonicTicks(); }

// Runs from its construction on.
class Stopwatch {
 public:
  explicit Stopwatch(std::uint64_t start = GetPerformanceCounter()) : start_(start) {}

  // Up to a reading of the counter, 0 for one before the start.
  std::uint64_t ElapsedMilliseconds(std::uint64_t reading = GetPerformanceCounter()) const {
    return reading < start_ ? 0 : (reading - start_) * 1000 / platform::kTicksPerSecond;
  }

 private:
  std::uint64_t start_;
};

}  // namespace oxu
