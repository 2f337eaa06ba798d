// When a schedule fires next. Nothing here asks a clock: only the rules of the time zone come from
// outside.
//
// Schedules by the calendar keep to what the wall clock shows. On a day on which it skips their
// time they don't fire; when it shows that twice, they fire once.
#pragma once

#include <optional>

#include <oxu/runtime/value/any.h>
#include <oxu/services/schedule.h>

#include "oxu/services/scheduler/wall_clock.h"

namespace oxu::scheduler {

struct History {
  datetime_t now;
  datetime_t start;  // of the scheduler
  // Lies in the future when the clock was set back since.
  datetime_t last_delivery = datetime_t::Invalid();
};

// None when it never will again. Does not postpone it.
std::optional<datetime_t> FindNextTime(const AnyRecordPointer& schedule, const History& history);

constexpr WallClock ClockOf(const ScheduleBase& schedule) {
  return schedule.timeType == 0 ? WallClock::Local() : WallClock::Utc();
}

}  // namespace oxu::scheduler
