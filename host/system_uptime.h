// For how long the system has been running, and awake.
#pragma once

#include <cstdint>
#include <ctime>
#include <mutex>
#include <optional>

#include <oxu/runtime/implements.h>
#include <oxu/system_services/memory_monitor.h>

namespace oxu::host {

// The system keeps no time of its waking, only how long it has slept in all. So a waking counts
// from when it is first noticed here, and the time since then is never too long. A host that hears
// of the waking itself can provide a service of its own.
class SystemUptime : public Implements<ISystemUptime> {
 public:
  using Clock = std::int64_t (*)(clockid_t);  // in 100 nanoseconds

  explicit SystemUptime(Clock clock = ReadClock) : clock_(clock) { TimeSinceWaking(); }

  result_t GetTimeSinceStart(std::uint64_t* time) override {
    *time = static_cast<std::uint64_t>(clock_(CLOCK_BOOTTIME));
    return sOk;
  }

  result_t GetTimeSinceResume(std::uint64_t* time) override {
    *time = TimeSinceWaking();
    return sOk;
  }

 private:
  static constexpr std::int64_t kSecond = 10'000'000;

  static std::int64_t ReadClock(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return time.tv_sec * kSecond + time.tv_nsec / 100;
  }

  std::uint64_t TimeSinceWaking() {
    const std::lock_guard lock(mutex_);
    // In this order, being held up between the two never looks like sleep.
    const std::int64_t now = clock_(CLOCK_BOOTTIME);
    const std::int64_t slept = now - clock_(CLOCK_MONOTONIC);
    if (slept > slept_ + kSecond) {
      slept_ = slept;
      woken_ = now - 1;  // 0 would say that it has not slept
    }
    return woken_ ? static_cast<std::uint64_t>(now - *woken_) : 0;
  }

  const Clock clock_;
  std::mutex mutex_;
  std::int64_t slept_ = 0;
  std::optional<std::int64_t> woken_;
};

}  // namespace oxu::host
