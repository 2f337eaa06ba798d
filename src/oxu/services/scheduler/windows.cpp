/*
 * Decides whether a time lies in a daily window and, if not, when the next one begins. TestWindow
 * asks IsInWindow about what the clock shows, and only then has FindNextWindow walk the days from
 * today on. Days and window bounds are reckoned in shown time, while `moment` and the beginnings
 * that are found are in UTC, so WallClock stands between the two.
 */
#include "oxu/services/scheduler/windows.h"

namespace oxu::scheduler {
namespace {

bool BeginsOn(const ScheduleConditions& conditions, seconds_t midnight) {
  return HasDay(conditions.weekDays, WeekDayOf(midnight)) &&
         HasDay(conditions.monthDays, MonthDayOf(midnight));
}

}  // namespace

// Second 0 falls on 1 January 1601, a Monday, so the count of days needs no shift: day 8 gives 8 %
// 7 = 1, a Tuesday.
unsigned WeekDayOf(seconds_t shown) { return shown / kDaySeconds % 7; }

unsigned MonthDayOf(seconds_t shown) {
  const auto fields = datetime::SplitTime(FromSeconds(shown));
  return fields ? fields->day - 1 : 0;
}

bool IsInWindow(const ScheduleConditions& conditions, seconds_t shown) {
  const seconds_t today = MidnightBefore(shown);
  // Yesterday's window may still be open: with `from` 79200 and `duration` 14400 it began at
  // 22:00, and 01:00 today is three hours into it. The masks are then tested for yesterday.
  for (const seconds_t midnight : {today, today - kDaySeconds}) {
    const seconds_t begin = midnight + conditions.from;
    if (begin <= shown && shown <= begin + conditions.duration && BeginsOn(conditions, midnight)) {
      return true;
    }
  }
  return false;
}

std::optional<seconds_t> FindNextWindow(const ScheduleConditions& conditions, WallClock clock,
                                        seconds_t moment) {
  const seconds_t today = MidnightBefore(clock.At(moment));
  for (int day = 0; day < kMostDays; ++day) {
    const seconds_t midnight = today + day * kDaySeconds;
    if (!BeginsOn(conditions, midnight)) continue;
    seconds_t begin = clock.FindFirst(midnight + conditions.from);
    // A clock that was set back after that shows the beginning once more.
    if (begin <= moment)
      begin = clock.FindAfter(moment, midnight + conditions.from).value_or(begin);
    // The clock may skip all of it.
    if (begin > moment && IsInWindow(conditions, clock.At(begin))) return begin;
  }
  return std::nullopt;
}

result_t TestWindow(const ScheduleConditions& conditions, WallClock clock, datetime_t time,
                    datetime_t* next) {
  *next = time;
  if (!HasConditions(conditions)) return sOk;
  const bool ends = IsSet(conditions.scheduleTo);
  if (ends && conditions.scheduleTo <= time) return eNotMatched;
  if (IsInWindow(conditions, clock.At(ToSeconds(time)))) return sOk;
  const auto begin = FindNextWindow(conditions, clock, ToSeconds(time));
  // The end is exclusive: a window that begins exactly at `scheduleTo` comes too late.
  if (!begin || (ends && conditions.scheduleTo <= FromSeconds(*begin))) return eNotMatched;
  *next = FromSeconds(*begin);
  return sFalse;
}

}  // namespace oxu::scheduler
