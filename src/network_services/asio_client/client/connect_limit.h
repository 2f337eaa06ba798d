// The time that a request may spend on getting a connection.
#pragma once

#include <cstdint>
#include <optional>

#include "oxu/threading/io_context/timeout.h"
#include "oxu/threading/io_context/timers.h"

namespace network_casablanca {

// When it is over, it stops the source. It stands still while it is paused: while the request is
// being sent, and while somebody types a password. For the I/O thread.
class ConnectLimit {
 public:
  // Both must outlive it.
  ConnectLimit(oxu::IIoContextProvider& io, oxu::ITracer* tracer, oxu::CancellationSource source)
      : io_(io), tracer_(tracer), source_(std::move(source)) {}

  // The whole time again, from now on. Without a time there is no limit.
  void Start(std::optional<std::uint64_t> milliseconds) {
    running_.reset();
    left_ = milliseconds;
    Resume();
  }
  void Resume() {
    if (left_ && !running_) running_.emplace(io_, tracer_, source_, *left_);
  }
  void Pause() {
    left_ = GetRemaining();
    running_.reset();
  }
  std::optional<std::uint64_t> GetRemaining() const {
    return running_ ? running_->deadline.RemainingMilliseconds() : left_;
  }

 private:
  struct Running {
    Running(oxu::IIoContextProvider& io, oxu::ITracer* tracer,
            const oxu::CancellationSource& source, std::uint64_t milliseconds)
        : deadline(milliseconds), timeout(io, tracer, source, milliseconds) {}

    const oxu::Deadline deadline;
    const oxu::Timeout timeout;
  };

  oxu::IIoContextProvider& io_;
  oxu::ITracer* const tracer_;
  const oxu::CancellationSource source_;
  std::optional<std::uint64_t> left_;
  std::optional<Running> running_;
};

}  // namespace network_casablanca
