// What a clock on the wall shows, in local time or in UTC.
//
// Times are whole seconds since 1601: moments in UTC, and what the clock shows as if it were UTC.
// A clock that is set forward skips some times, and one that is set back shows some twice.
#pragma once

#include <cstdint>
#include <optional>

#include <oxu/runtime/value/datetime.h>

namespace oxu::scheduler {

using seconds_t = std::int64_t;

inline constexpr seconds_t kDaySeconds = 86'400;

constexpr seconds_t ToSeconds(datetime_t time) {
  return static_cast<seconds_t>(time.ticks / datetime::kSecond);
}
constexpr datetime_t FromSeconds(seconds_t seconds) {
  return {static_cast<std::uint64_t>(seconds) * datetime::kSecond};
}

constexpr seconds_t MidnightBefore(seconds_t shown) { return shown - shown % kDaySeconds; }

class WallClock {
 public:
  static constexpr WallClock Utc() { return WallClock(false); }
  static constexpr WallClock Local() { return WallClock(true); }

  seconds_t At(seconds_t moment) const { return moment + OffsetAt(moment); }

  // The first moment after `moment` at which the clock shows `shown`. None when it never does then.
  std::optional<seconds_t> FindAfter(seconds_t moment, seconds_t shown) const;

  // The first moment at which the clock shows `shown` or, when it skips that, a later time.
  seconds_t FindFirst(seconds_t shown) const;

 private:
  constexpr explicit WallClock(bool local) : local_(local) {}

  seconds_t OffsetAt(seconds_t moment) const;

  bool local_;
};

}  // namespace oxu::scheduler
