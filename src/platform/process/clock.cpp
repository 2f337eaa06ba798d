#include "platform/process/clock.h"

#include <pthread.h>

#include <ctime>
#include <mutex>

namespace oxu::platform {
namespace {

constexpr std::uint64_t kSecondsFrom1601To1970 = 11'644'473'600;

// The C library locks its zone by itself, but leaves that lock taken in a process that is forked
// meanwhile. So none is.
constinit std::mutex zone_in_use;

std::uint64_t Ticks(clockid_t clock, std::uint64_t seconds_before) {
  timespec now{};
  clock_gettime(clock, &now);
  return (static_cast<std::uint64_t>(now.tv_sec) + seconds_before) * kTicksPerSecond +
         static_cast<std::uint64_t>(now.tv_nsec) / 100;
}

}  // namespace

std::uint64_t SystemTicks() { return Ticks(CLOCK_REALTIME, kSecondsFrom1601To1970); }

std::uint64_t MonotonicTicks() { return Ticks(CLOCK_MONOTONIC, 0); }

std::uint64_t UptimeTicks() { return Ticks(CLOCK_BOOTTIME, 0); }

void ReadTimeZone() {
  static const int registered = pthread_atfork(
      [] { zone_in_use.lock(); }, [] { zone_in_use.unlock(); }, [] { zone_in_use.unlock(); });
  (void)registered;
  const std::lock_guard guard(zone_in_use);
  tzset();
}

ZoneOffset LocalZoneOffset(std::int64_t unix_seconds) {
  static const bool zone_read = (ReadTimeZone(), true);  // localtime_r alone need not read it
  (void)zone_read;
  const time_t moment = unix_seconds;
  tm local{};
  const std::lock_guard guard(zone_in_use);
  if (!localtime_r(&moment, &local)) return {};
  return {static_cast<std::int32_t>(local.tm_gmtoff), local.tm_isdst > 0};
}

}  // namespace oxu::platform
