// When a schedule fires next. Nothing here asks a clock: only the rules of the time zone come from
// outside.
//
// Schedules by the calendar keep to what the wall clock shows. On a day on which it skips their
// time they don't fire; when it shows that twice, they fire once.
#pragma once

#include <oxu/runtime/value/any.h>
#include <oxu/services/schedule.h>

#include "oxu/services/scheduler/wall_clock.h"

namespace oxu::scheduler {

struct History {
  datetime_t now;
  datetime_t start;  // of the scheduler
  datetime_t last_delivery = datetime_t::Invalid();
};

struct NextTime {
  enum Kind { kNever, kAt, kAtNextStart };

  Kind kind = kNever;
  datetime_t time;

  bool operator==(const NextTime&) const = default;
};

// Does not postpone it.
NextTime FindNextTime(const AnyRecordPointer& schedule, const History& history);

constexpr WallClock ClockOf(const ScheduleBase& schedule) {
  return schedule.timeType == 0 ? WallClock::Local() : WallClock::Utc();
}

}  // namespace oxu::scheduler
