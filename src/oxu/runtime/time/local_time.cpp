/*
 * Turns local calendar fields into UTC by reading them as if they were UTC and then adding the
 * bias that GetTimeZoneBias finds for that wall clock reading.
 */
#include "oxu/runtime/time/local_time.h"

#include <algorithm>

#include "oxu/runtime/time/calendar.h"
#include "platform/process/clock.h"

namespace oxu::datetime {
namespace {

using platform::LocalZoneOffset;
using platform::ZoneOffset;

ZoneOffset OffsetOfWallClock(std::int64_t wall_seconds) {
  constexpr std::int64_t kDaySeconds = 86'400;
  // The true instant isn't known before the offset is, so the offsets a day to either side serve
  // as the candidates.
  ZoneOffset further = LocalZoneOffset(wall_seconds - kDaySeconds);
  ZoneOffset behind = LocalZoneOffset(wall_seconds + kDaySeconds);
  if (further.seconds == behind.seconds) return further;
  if (further.seconds < behind.seconds) std::swap(further, behind);
  // Times that are shown twice suit both, times that are skipped neither.
  const bool suits_further =
      LocalZoneOffset(wall_seconds - further.seconds).seconds == further.seconds;
  const bool suits_behind =
      LocalZoneOffset(wall_seconds - behind.seconds).seconds == behind.seconds;
  // Where +7200 gives way to +3600 at 01:00 UTC, 02:30 suits both and takes +7200, the earlier
  // instant. Where +3600 gives way to +7200 at that hour, 02:30 suits neither and takes +7200 too:
  // 00:30 UTC.
  return suits_behind && !suits_further ? behind : further;
}

}  // namespace

std::int64_t GetTimeZoneBias(datetime_t time, ClockKind clock, bool* daylight) {
  const std::int64_t seconds = static_cast<std::int64_t>(time.ticks / kSecond) - kUnixEpochSeconds;
  ZoneOffset offset =
      clock == ClockKind::kUtc ? LocalZoneOffset(seconds) : OffsetOfWallClock(seconds);
  if (!*daylight && offset.daylight) {
    // Half a year away the clock shows standard time.
    offset = LocalZoneOffset(seconds + 182 * 86'400);
  }
  *daylight = *daylight && offset.daylight;
  return -offset.seconds * kSecond;
}

datetime_t FromLocalCalendarFields(std::uint16_t year, std::uint16_t month, std::uint16_t day,
                                   std::uint16_t hour, std::uint16_t minute, std::uint16_t second,
                                   std::uint16_t millisecond, std::uint32_t microseconds) {
  const datetime_t time =
      FromCalendarFields(year, month, day, hour, minute, second, millisecond, microseconds);
  // False would ask for the standard time bias even in summer.
  bool daylight = true;
  const std::int64_t utc =
      static_cast<std::int64_t>(time.ticks) + GetTimeZoneBias(time, ClockKind::kLocal, &daylight);
  // East of Greenwich the first hours of 1601 fall before tick 0 in UTC; unclamped, the cast would
  // move them to the far future.
  return {static_cast<std::uint64_t>(std::max<std::int64_t>(utc, 0))};
}

}  // namespace oxu::datetime
