#include "platform/process/clock.h"

#include <pthread.h>

#include <atomic>
#include <ctime>
#include <mutex>

namespace oxu::platform {
namespace {

constexpr std::uint64_t kSecondsFrom1601To1970 = 11'644'473'600;

// The C library locks its zone by itself, but leaves that lock taken in a process that is forked
// meanwhile. So none is. The forking thread can use the zone all the same: other fork handlers may
// write to a trace.
constinit std::mutex zone_in_use;
constinit thread_local bool is_forking = false;

void EndFork() {
  is_forking = false;
  zone_in_use.unlock();
}

std::unique_lock<std::mutex> UseZone() {
  // A static that is made here would stay half made in a process that is forked meanwhile.
  static constinit std::atomic<bool> registered = false;
  if (!registered && !registered.exchange(true)) {
    const auto begin = [] {
      zone_in_use.lock();
      is_forking = true;
    };
    pthread_atfork(begin, EndFork, EndFork);
  }
  return is_forking ? std::unique_lock<std::mutex>() : std::unique_lock(zone_in_use);
}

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
  const auto use = UseZone();
  tzset();
}

// At first localtime_r reads the zone by itself.
ZoneOffset LocalZoneOffset(std::int64_t unix_seconds) {
  const time_t moment = unix_seconds;
  tm local{};
  const auto use = UseZone();
  if (!localtime_r(&moment, &local)) return {};
  return {static_cast<std::int32_t>(local.tm_gmtoff), local.tm_isdst > 0};
}

}  // namespace oxu::platform
