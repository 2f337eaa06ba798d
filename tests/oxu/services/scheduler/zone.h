// The time zone of these tests: Central European Time, set forward on the last Sunday of March and
// back on that of October, by one hour at 01:00 UTC.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <ctime>

#include <oxu/runtime/value/datetime.h>

namespace oxu::scheduler {

inline void SetZone(const char* zone) {
  setenv("TZ", zone, 1);
  tzset();
}

inline void SetCentralEuropeanTime() { SetZone("CET-1CEST,M3.5.0,M10.5.0/3"); }

// In UTC, of the year 2025.
inline datetime_t Utc(std::uint16_t month, std::uint16_t day, std::uint16_t hour = 0,
                      std::uint16_t minute = 0, std::uint16_t second = 0) {
  return *datetime::JoinTime(
      {.year = 2025, .month = month, .day = day, .hour = hour, .minute = minute, .second = second});
}

constexpr std::uint32_t TimeOfDay(std::uint32_t hour, std::uint32_t minute = 0) {
  return hour * 3600 + minute * 60;
}

}  // namespace oxu::scheduler
