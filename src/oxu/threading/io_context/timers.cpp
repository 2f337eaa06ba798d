/*
 * Builds its timers on one coroutine, SleepUntil, which waits on an asio timer and turns a stop or
 * a timer error into eCancelled. The one-shot and the watchdog timer are tasks around it; they
 * outlive the calls that start them, so their parameters hold all they use. A deadline is fixed
 * before the move to the I/O thread, so the way there counts as part of the time.
 */
#include "oxu/threading/io_context/timers.h"

#include <algorithm>
#include <utility>

#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>

#include "oxu/threading/io_context/await_asio.h"
#include "oxu/threading/io_context/task.h"

namespace oxu {
namespace {

Task<> RunTimeoutTimer(IIoContextProvider& io, Deadline deadline, CancellationToken stop,
                       std::function<void(result_t)> handler) {
  // Even on the I/O thread, so that the handler doesn't run inside the call that starts the timer.
  co_await ResumeOn(io);
  const result_t result = co_await SleepUntil(io, deadline, stop);
  handler(result);
}

Task<result_t> RunWatchdogTimer(IIoContextProvider& io, ObjectPtr<ITracer> tracer,
                                std::uint64_t period, std::function<void()> callback,
                                CancellationToken stop) {
  const void* const timer = &period;  // lies in the coroutine, and so tells it from others
  Trace(tracer, kTraceDebug) << "watchdog timer " << timer << " created  with period " << period
                             << "ms";
  for (;;) {
    // A stop found here, such as one made by the callback, fails the task; one that comes during
    // the sleep leaves the loop and becomes the result.
    if (stop.IsStopRequested()) ThrowCheckResultFailed(eCancelled);
    // Begins after the callback has returned: with a period of 1000 and a callback that takes 200
    // ms, calls come about 1200 ms apart.
    const Deadline deadline(period);
    if (!io.IsOwnThread()) co_await ResumeOn(io);
    const result_t slept = co_await SleepUntil(io, deadline, stop);
    if (Failed(slept)) break;
    Trace(tracer, kTraceDebug) << "watchdog timer " << timer << " fired ";
    callback();
  }
  // SleepUntil answers eCancelled for a timer error too, so the token tells which it was.
  const result_t result = stop.IsStopRequested() ? eCancelled : eUnspecified;
  Trace(tracer, kTraceInfo) << "watchdog timer " << timer << " stopped "
                            << ResultCodeWithText{result};
  co_return result;
}

}  // namespace

Deadline::Deadline(std::uint64_t milliseconds) {
  // The cap comes before the conversion to a signed count, where the largest input would turn into
  // -1. A century is about 3.15e18 ns, which leaves a 64-bit clock of nanoseconds room for the
  // current time.
  constexpr std::uint64_t kCentury = 100ull * 365 * 24 * 3600 * 1000;
  time_ = Clock::now() + std::chrono::milliseconds(std::min(milliseconds, kCentury));
}

std::uint64_t Deadline::RemainingMilliseconds() const {
  // With 0.3 ms left this is 1. At 5 ms past it is -5, which must become 0 before it is made
  // unsigned.
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(time_ - Clock::now());
  return std::max<std::int64_t>(left.count(), 0);
}

Step<result_t> SleepUntil(IIoContextProvider& io, Deadline deadline, CancellationToken stop) {
  if (stop.IsStopRequested()) co_return eCancelled;
  const auto timer =
      std::make_shared<boost::asio::steady_timer>(io.GetIoContext(), deadline.time());
  // An asio timer must not be used by two threads at once, and a stop may come from any, so the
  // cancel is posted. It also runs after the wait below has begun; before that it would find
  // nothing to cancel. The posted function shares the timer, as it may run after this coroutine
  // has ended.
  const CancellationRegistration registration(
      stop, [timer] { boost::asio::post(timer->get_executor(), [timer] { timer->cancel(); }); });
  const boost::system::error_code error = co_await timer->async_wait(kAwait);
  // A cancel that comes after the expiry leaves no error, so the token is asked as well.
  co_return error || stop.IsStopRequested() ? eCancelled : sOk;
}

void StartTimeoutTimer(IIoContextProvider& io, std::uint64_t milliseconds, CancellationToken stop,
                       std::function<void(result_t)> handler) {
  // The task is dropped, and with it whatever the handler raises.
  RunTimeoutTimer(io, Deadline(milliseconds), std::move(stop), std::move(handler));
}

Task<result_t> StartWatchdogTimer(IIoContextProvider& io, TracerRef tracer, std::uint64_t period,
                                  std::function<void()> callback, CancellationToken stop) {
  return RunWatchdogTimer(io, ObjectPtr<ITracer>(tracer.get()), period, std::move(callback),
                          std::move(stop));
}

}  // namespace oxu
