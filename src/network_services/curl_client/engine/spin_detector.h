// Notices a loop that turns a thousand times a second or more.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>

namespace network_services::http_client {

class SpinDetector {
 public:
  using Clock = std::chrono::steady_clock;

  // True when the last 100 turns took a millisecond each or less. It then begins anew.
  bool Tick(Clock::time_point now) {
    Clock::time_point& oldest = ticks_[count_ % kTicks];
    const bool spinning = count_ >= kTicks && now - oldest <= kTicks * std::chrono::milliseconds(1);
    oldest = now;
    count_ = spinning ? 0 : count_ + 1;
    return spinning;
  }

 private:
  static constexpr std::size_t kTicks = 100;

  std::array<Clock::time_point, kTicks> ticks_;
  std::size_t count_ = 0;
};

}  // namespace network_services::http_client
