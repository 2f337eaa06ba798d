// Time limits. An operation has none of its own: it is given the token of a source, and the limit
// requests stop on that source. What the operation then does, usually failing with eCancelled, is
// the outcome.
//
//   const CancellationSource source(stop);
//   const Timeout timeout(io, tracer, source, 5000);
//   co_await socket.Connect(endpoint, source.GetToken());
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "oxu/runtime/sync/cancellation.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "oxu/threading/io_context/task.h"

namespace oxu {

// A limit on what happens while it lives. It may be made and destroyed on any thread.
class Timeout {
 public:
  // The predicate, if any, is asked on the I/O thread when the time is over; after a "no" there is
  // no limit any more.
  Timeout(IIoContextProvider& io, TracerRef tracer, CancellationSource source,
          std::uint64_t milliseconds, std::function<bool()> predicate = {});
  Timeout(const Timeout&) = delete;
  Timeout& operator=(const Timeout&) = delete;
  ~Timeout();

  // The time begins anew, at the price of a look at the clock. On the I/O thread only.
  void Restart();

 private:
  struct State;
  static Task<> Watch(IIoContextProvider& io, std::shared_ptr<State> state);

  const std::shared_ptr<State> state_;
};

// The same for an operation that is under way. The task ends as the operation's does.
template <class Result>
Task<Result> RunWithTimeout(const Task<Result>& operation, CancellationSource source,
                            std::uint64_t milliseconds, TracerRef tracer,
                            std::function<bool()> predicate, IIoContextProvider& io) {
  const auto timeout = std::make_shared<std::optional<Timeout>>(
      std::in_place, io, tracer, std::move(source), milliseconds, std::move(predicate));
  const Completion<Result> completion(io);
  WhenEnded(operation, [timeout, completion](const Task<Result>& ended) {
    timeout->reset();
    detail::PassOn(ended, completion);
  });
  return completion.GetTask();
}

// Whether a source that follows the caller's token was stopped by a limit, and not by the caller.
template <class Source>
bool IsTimedOut(const Source& source, const CancellationToken& caller) {
  return source.IsStopRequested() && !caller.IsStopRequested();
}

}  // namespace oxu
