/*
 * Runs a time limit as a coroutine, Watch, that shares its State with the Timeout object, so
 * either may go first. Watch sleeps until the deadline and looks at it again on waking, because
 * Restart moves the deadline and leaves the running sleep alone. The destructor stops the `timer`
 * source, which ends the sleep and with it the coroutine.
 */
#include "oxu/threading/io_context/timeout.h"

#include "oxu/threading/io_context/timers.h"

namespace oxu {

struct Timeout::State {
  const ObjectPtr<ITracer> tracer;
  const CancellationSource operation;
  const std::uint64_t milliseconds;
  const std::function<bool()> predicate;
  // Computed from the field above, so it must stay declared after it.
  Deadline deadline{milliseconds};
  const CancellationSource timer{};
};

Timeout::Timeout(IIoContextProvider& io, TracerRef tracer, CancellationSource source,
                 std::uint64_t milliseconds, std::function<bool()> predicate)
    : state_(new State{ObjectPtr<ITracer>(tracer.get()), std::move(source), milliseconds,
                       std::move(predicate)}) {
  Trace(tracer, kTraceInfo) << "ppl timeout task " << state_.get() << " init " << milliseconds;
  Watch(io, state_);
}

Timeout::~Timeout() {
  if (state_->operation.IsStopRequested()) {
    Trace(state_->tracer, kTraceInfo)
        << "ppl timeout task " << state_.get() << " cancelled after " << state_->milliseconds;
  } else {
    Trace(state_->tracer, kTraceInfo) << "ppl timeout task " << state_.get() << ": cancelled timer";
  }
  // Also after a stop by the caller: the timer would hold the thread for the rest of its time.
  state_->timer.RequestStop();
}

// Takes no lock, as Watch reads the deadline on the same thread. With a limit of 5000 ms and a
// restart at 3000, Watch wakes at 5000, finds 3000 left and sleeps until 8000.
void Timeout::Restart() { state_->deadline = Deadline(state_->milliseconds); }

Task<> Timeout::Watch(IIoContextProvider& io, std::shared_ptr<State> state) {
  if (!io.IsOwnThread()) co_await ResumeOn(io);
  do {
    const result_t slept = co_await SleepUntil(io, state->deadline, state->timer.GetToken());
    // The limit was given up, so the operation's source is left alone.
    if (Failed(slept)) co_return;
  } while (state->deadline.RemainingMilliseconds() != 0);

  const bool stop = !state->predicate || state->predicate();
  Trace(state->tracer, kTraceDebug)
      << "ppl timer fired after " << state->milliseconds << " ms for task " << state.get()
      << (!state->predicate ? ""
          : stop            ? " callback returned true"
                            : " but callback returned false");
  if (stop) state->operation.RequestStop();
}

}  // namespace oxu
