// The system's clocks, in units of 100 nanoseconds.
#pragma once

#include <cstdint>

namespace oxu::platform {

inline constexpr std::uint64_t kTicksPerSecond = 10'000'000;

// The time of day: ticks since 1601-01-01 00:00 UTC. Steps when the clock is set.
std::uint64_t SystemTicks();

// Ticks since an arbitrary start; never steps back.
std::uint64_t MonotonicTicks();

// The same, but the time during which the system sleeps counts too.
std::uint64_t UptimeTicks();

// How far local time is ahead of UTC at a moment, by the rules that hold in that year.
struct ZoneOffset {
  std::int32_t seconds = 0;  // positive east of UTC
  bool daylight = false;
};
ZoneOffset LocalZoneOffset(std::int64_t unix_seconds);

// Has LocalZoneOffset follow if the system is in another time zone now.
void ReadTimeZone();

}  // namespace oxu::platform
