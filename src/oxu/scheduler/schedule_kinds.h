// Every kind of schedule that there is.
#pragma once

#include <oxu/any.h>
#include <oxu/records/schedule.h>

namespace oxu::scheduler {

template <class... Kinds, class Function>
bool VisitAs(const AnyRecordPointer& record, const Function& function) {
  const auto visit = [&function](auto* found) {
    if (found) function(*found);
    return found != nullptr;
  };
  return (visit(record.get_if<Kinds>()) || ...);
}

// Calls `function` with the record as what it is. False when that is no schedule.
template <class Function>
bool VisitSchedule(const AnyRecordPointer& schedule, const Function& function) {
  return VisitAs<WeeklySchedule, MonthlySchedule, DailySchedule, SecondsSchedule, OnStartSchedule,
                 ExactTimeSchedule, ScheduleBase>(schedule, function);
}

// The part that all kinds have in common; null for a record that is no schedule.
inline ScheduleBase* BaseOf(const AnyRecordPointer& schedule) {
  ScheduleBase* base = nullptr;
  VisitSchedule(schedule, [&](ScheduleBase& found) { base = &found; });
  return base;
}

}  // namespace oxu::scheduler
