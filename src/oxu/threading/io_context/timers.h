// Timers on an I/O thread. Each may be started on any thread, calls back on the I/O thread and ends
// early when its token stops. Times are milliseconds of the monotonic clock.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

#include <oxu/runtime/result.h>
#include <oxu/threading/task.h>

#include "oxu/runtime/sync/cancellation.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "oxu/threading/io_context/io_context_provider.h"
#include "oxu/threading/io_context/step.h"

namespace oxu {

class Deadline {
 public:
  using Clock = std::chrono::steady_clock;

  // From now. One beyond the clock's range never comes.
  explicit Deadline(std::uint64_t milliseconds);

  Clock::time_point time() const { return time_; }
  // Rounded up, so 0 only once it has passed.
  std::uint64_t RemainingMilliseconds() const;

 private:
  Clock::time_point time_;
};

// Gives sOk when the time has come, or eCancelled.
Step<result_t> SleepUntil(IIoContextProvider& io, Deadline deadline, CancellationToken stop);

// Calls the handler once: with sOk when the time has passed, or with eCancelled.
void StartTimeoutTimer(IIoContextProvider& io, std::uint64_t milliseconds, CancellationToken stop,
                       std::function<void(result_t)> handler);

// Calls the callback once in every period. The task gives eCancelled after the stop, and
// eUnspecified when the pool has stopped first; it fails with what the callback raises, and with
// eCancelled when a period would begin after the stop.
Task<result_t> StartWatchdogTimer(IIoContextProvider& io, TracerRef tracer, std::uint64_t period,
                                  std::function<void()> callback, CancellationToken stop);

}  // namespace oxu
