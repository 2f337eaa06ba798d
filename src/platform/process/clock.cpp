#include "platform/process/clock.h"

#include <atomic>
#include <cstdlib>
#include <ctime>

#include "platform/process/forks.h"

namespace oxu::platform {
namespace {

constexpr std::uint64_t kSecondsFrom1601To1970 = 11'644'473'600;
constexpr time_t kSecondsOfDay = 86'400;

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
  if (const LibraryUse use(LibraryLock::kTimeZone); use) tzset();
}

// At first localtime_r reads the zone by itself.
ZoneOffset LocalZoneOffset(std::int64_t unix_seconds) {
  // For a process that may not ask any more: twice the seconds, and 1 for daylight saving time.
  static constinit std::atomic<std::int32_t> today = 0;
  const LibraryUse use(LibraryLock::kTimeZone);
  if (!use) return {today >> 1, (today & 1) != 0};
  const time_t moment = unix_seconds;
  tm local{};
  if (!localtime_r(&moment, &local)) return {};
  const ZoneOffset offset{static_cast<std::int32_t>(local.tm_gmtoff), local.tm_isdst > 0};
  if (std::abs(moment - time(nullptr)) < kSecondsOfDay) {
    today = offset.seconds * 2 + offset.daylight;
  }
  return offset;
}

}  // namespace oxu::platform
