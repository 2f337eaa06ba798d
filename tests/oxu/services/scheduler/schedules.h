// Schedules in one expression.
#pragma once

#include <oxu/services/schedule.h>

namespace oxu::scheduler {

// The days are a bit mask and the time counts seconds from midnight: Weekly(0x41, 36'000) sets
// bits 0 and 6 and means 10:00. Fields not set here keep their defaults.
inline WeeklySchedule Weekly(std::uint8_t days, std::uint32_t time) {
  WeeklySchedule schedule;
  schedule.weekDays = days;
  schedule.timeOfDay = time;
  return schedule;
}
inline MonthlySchedule Monthly(std::uint32_t days, std::uint32_t time) {
  MonthlySchedule schedule;
  schedule.monthDays = days;
  schedule.timeOfDay = time;
  return schedule;
}
inline DailySchedule Daily(std::uint32_t period, std::uint32_t time) {
  DailySchedule schedule;
  schedule.periodInDays = period;
  schedule.timeOfDay = time;
  return schedule;
}
inline SecondsSchedule Seconds(std::uint32_t period) {
  SecondsSchedule schedule;
  schedule.periodInSeconds = period;
  return schedule;
}
inline ExactTimeSchedule Exact(datetime_t time) {
  ExactTimeSchedule schedule;
  schedule.exactTime = time;
  return schedule;
}
inline OnStartSchedule OnStart(std::uint32_t delay) {
  OnStartSchedule schedule;
  schedule.delayInSeconds = delay;
  return schedule;
}

// Works on a copy and adds the flags to those already there, so calls can be nested: With(a,
// With(b, schedule)) carries both a and b.
template <class Kind>
Kind With(std::uint32_t flags, Kind schedule) {
  schedule.flags |= flags;
  return schedule;
}

}  // namespace oxu::scheduler
