// The daily windows in which the conditions of a schedule let it fire.
//
// A window begins on each day that both masks have, at `from`, and its last second is
// `from + duration`. One that goes past midnight ends on the next day.
#pragma once

#include <oxu/runtime/result.h>
#include <oxu/services/schedule.h>

#include "oxu/services/scheduler/wall_clock.h"

namespace oxu::scheduler {

// Searches for a day go no further.
inline constexpr int kMostDays = 367;

// Of masks as schedules have them; 0 is Monday, and the first of the month.
constexpr bool HasDay(std::uint32_t mask, unsigned day) { return (mask >> day & 1) != 0; }
unsigned WeekDayOf(seconds_t shown);
unsigned MonthDayOf(seconds_t shown);

constexpr bool IsSet(datetime_t time) { return time.ticks != 0; }
constexpr bool HasConditions(const ScheduleConditions& conditions) {
  return conditions.duration != 0;
}

// The conditions must be in use, as for the next one.
bool IsInWindow(const ScheduleConditions& conditions, seconds_t shown);

// When the next window after `moment` begins.
std::optional<seconds_t> FindNextWindow(const ScheduleConditions& conditions, WallClock clock,
                                        seconds_t moment);

// sOk, and `*next` is `time`, when the conditions allow that time; sFalse, and `*next` is when they
// will, or eNotMatched.
result_t TestWindow(const ScheduleConditions& conditions, WallClock clock, datetime_t time,
                    datetime_t* next);

}  // namespace oxu::scheduler
