/*
 * Turns shown times back into moments: FindAfter tries the offsets in force a day either side of a
 * time, and FindFirst bisects for the jump when that finds nothing.
 */
#include "oxu/services/scheduler/wall_clock.h"

#include <algorithm>
#include <numeric>

#include "platform/process/clock.h"

namespace oxu::scheduler {

seconds_t WallClock::OffsetAt(seconds_t moment) const {
  return local_ ? platform::LocalZoneOffset(moment - datetime::kUnixEpochSeconds).seconds : 0;
}

// The clock is not set twice within two days.
std::optional<seconds_t> WallClock::FindAfter(seconds_t moment, seconds_t shown) const {
  const auto [behind, ahead] =
      std::minmax({OffsetAt(shown - kDaySeconds), OffsetAt(shown + kDaySeconds)});
  // The larger offset gives the earlier moment: when 7200 drops to 3600, a time t that is shown
  // twice is tried as t - 7200, then as t - 3600.
  for (const seconds_t offset : {ahead, behind}) {
    const seconds_t found = shown - offset;
    if (found > moment && OffsetAt(found) == offset) return found;
  }
  return std::nullopt;
}

seconds_t WallClock::FindFirst(seconds_t shown) const {
  constexpr seconds_t kEver = -1;
  if (const auto moment = FindAfter(kEver, shown)) return *moment;
  // The moment at which it is set forward.
  seconds_t before = shown - OffsetAt(shown + kDaySeconds);
  seconds_t after = shown - OffsetAt(shown - kDaySeconds);
  // In a gap At(before) < shown <= At(after) holds throughout, so `after` ends as the first second
  // past the jump.
  while (after - before > 1) {
    const seconds_t middle = std::midpoint(before, after);
    (At(middle) < shown ? before : after) = middle;
  }
  return after;
}

}  // namespace oxu::scheduler
