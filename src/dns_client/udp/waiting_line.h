// Lets resolves do something one after the other, in the order in which they have come. It is used
// on the I/O thread.
#pragma once

#include <limits>
#include <list>

#include "oxu/threading/io_context/timers.h"

namespace dns_client {

class WaitingLine {
 public:
  // In the line for as long as it lives.
  class Place {
   public:
    explicit Place(WaitingLine& line)
        : line_(line), turn_(line.turns_.emplace(line.turns_.end())) {}
    Place(const Place&) = delete;
    ~Place() {
      line_.turns_.erase(turn_);
      if (!line_.turns_.empty()) line_.turns_.front().RequestStop();
    }

    // Until all who came before have gone, or the token stops.
    oxu::Step<> Wait(oxu::IIoContextProvider& io, oxu::CancellationToken stop) const {
      if (turn_ == line_.turns_.begin()) co_return;
      const oxu::LinkedCancellationSource either(stop, *turn_);
      const oxu::Deadline never(std::numeric_limits<std::uint64_t>::max());
      co_await oxu::SleepUntil(io, never, either.GetToken());
    }

   private:
    WaitingLine& line_;
    const std::list<oxu::CancellationSource>::iterator turn_;
  };

 private:
  std::list<oxu::CancellationSource> turns_;  // stopped when the turn has come
};

}  // namespace dns_client
