// Every kind of schedule that there is.
#pragma once

#include <type_traits>

#include <oxu/runtime/value/any.h>
#include <oxu/services/schedule.h>

namespace oxu::scheduler {

namespace detail {

template <class... Kinds, class Function>
bool VisitAs(const AnyRecordPointer& record, const Function& function) {
  const auto visit = [&function](auto* found) {
    if (found) function(*found);
    return found != nullptr;
  };
  return (visit(record.get_if<Kinds>()) || ...);
}

}  // namespace detail

// Calls `function` with the record as what it is. False when that is no schedule.
template <class Function>
bool VisitSchedule(const AnyRecordPointer& schedule, const Function& function) {
  return detail::VisitAs<WeeklySchedule, MonthlySchedule, DailySchedule, SecondsSchedule,
                         OnStartSchedule, ExactTimeSchedule, ScheduleBase>(schedule, function);
}

// The part that all kinds have in common; null for a record that is no schedule.
inline ScheduleBase* BaseOf(const AnyRecordPointer& schedule) {
  ScheduleBase* base = nullptr;
  VisitSchedule(schedule, [&](ScheduleBase& found) { base = &found; });
  return base;
}

// A copy that depends on nobody else's descriptors or memory. Empty for a record that is no
// schedule.
inline anyptr_t CopySchedule(const AnyRecordPointer& schedule) {
  anyptr_t copy;
  VisitSchedule(schedule, [&](const auto& found) { copy = anyptr_t(found); });
  return copy;
}

}  // namespace oxu::scheduler
