// Times and the Gregorian calendar.
//
// The calendar is applied to all times, also to those before it was introduced. Nothing here
// raises, asks a clock or knows a time zone; see oxu/time for what does.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>

namespace oxu {

// A moment: the number of 100-nanosecond ticks since 1601-01-01 00:00 UTC.
struct datetime_t {
  std::uint64_t ticks = 0;

  static constexpr datetime_t Invalid() { return {~std::uint64_t{0}}; }
  constexpr bool IsValid() const { return *this != Invalid(); }

  constexpr auto operator<=>(const datetime_t&) const = default;
};

// Milliseconds.
using duration_t = std::uint32_t;

struct CalendarFields {
  std::uint16_t year = 0;
  std::uint16_t month = 0;  // 0 to 11
  std::uint16_t day = 0;    // 1 to 31
  std::uint16_t hour = 0;
  std::uint16_t minute = 0;
  std::uint16_t second = 0;
  std::uint16_t millisecond = 0;
  std::uint16_t day_of_year = 0;  // 0 to 365
  std::uint16_t day_of_week = 0;  // 0 is Sunday
  std::uint16_t reserved = 0;
};

// What a calendar and a clock show at a moment, somewhere.
struct CalendarTime {
  CalendarFields fields;
  datetime_t time;
  std::int64_t zone_offset = 0;  // ticks that the clock is ahead of UTC
};

namespace datetime {

inline constexpr std::int64_t kMillisecond = 10'000;  // in ticks, like the others
inline constexpr std::int64_t kSecond = 1000 * kMillisecond;
inline constexpr std::int64_t kMinute = 60 * kSecond;
inline constexpr std::int64_t kHour = 60 * kMinute;
inline constexpr std::int64_t kDay = 24 * kHour;

inline constexpr std::int64_t kUnixEpochSeconds = 11'644'473'600;  // from 1601 to 1970

// In ticks.
constexpr std::int64_t MakeDuration(std::int64_t days, std::int64_t hours, std::int64_t minutes) {
  return (days * 24 + hours) * kHour + minutes * kMinute;
}

constexpr bool IsLeapYear(unsigned year) {
  return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

// Months are counted from 0. One above 11 has no days and none before it.
constexpr unsigned DaysBeforeMonth(unsigned month, unsigned year) {
  constexpr unsigned kDays[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
  if (month > 11) return 0;
  return kDays[month] + (month > 1 && IsLeapYear(year));
}

constexpr unsigned DaysInMonth(unsigned month, unsigned year) {
  if (month > 11) return 0;
  return (month == 11 ? 365 + IsLeapYear(year) : DaysBeforeMonth(month + 1, year)) -
         DaysBeforeMonth(month, year);
}

// A time in fields as the system's own interfaces have it, with months from 1.
struct SystemTime {
  std::uint16_t year = 0;
  std::uint16_t month = 0;        // 1 to 12
  std::uint16_t day_of_week = 0;  // 0 is Sunday; not looked at when a time is made of the fields
  std::uint16_t day = 0;
  std::uint16_t hour = 0;
  std::uint16_t minute = 0;
  std::uint16_t second = 0;
  std::uint16_t millisecond = 0;

  constexpr bool operator==(const SystemTime&) const = default;
};

// The fields in UTC; none for times of 2^63 ticks and above.
constexpr std::optional<SystemTime> SplitTime(datetime_t time) {
  if (time.ticks >> 63 != 0) return std::nullopt;
  const std::uint64_t days = time.ticks / kDay;
  const std::uint64_t rest = time.ticks % kDay;

  // 1601 begins a cycle of 400 years, whose last century, fourth year and year may be a day longer.
  const auto day_of_cycle = static_cast<unsigned>(days % 146'097);
  const unsigned century = day_of_cycle / 36'524 - day_of_cycle / 146'096;
  const unsigned day_of_century = day_of_cycle - century * 36'524;
  const unsigned day_of_four = day_of_century % 1'461;
  const unsigned year_of_four = day_of_four / 365 - day_of_four / 1'460;
  const unsigned day_of_year = day_of_four - year_of_four * 365;
  const auto year = static_cast<unsigned>(1601 + days / 146'097 * 400 + century * 100 +
                                          day_of_century / 1'461 * 4 + year_of_four);

  unsigned month = day_of_year / 31;
  if (month < 11 && DaysBeforeMonth(month + 1, year) <= day_of_year) ++month;

  SystemTime fields;
  fields.year = static_cast<std::uint16_t>(year);
  fields.month = static_cast<std::uint16_t>(month + 1);
  fields.day_of_week = static_cast<std::uint16_t>((days + 1) % 7);
  fields.day = static_cast<std::uint16_t>(day_of_year - DaysBeforeMonth(month, year) + 1);
  fields.hour = static_cast<std::uint16_t>(rest / kHour);
  fields.minute = static_cast<std::uint16_t>(rest / kMinute % 60);
  fields.second = static_cast<std::uint16_t>(rest / kSecond % 60);
  fields.millisecond = static_cast<std::uint16_t>(rest / kMillisecond % 1000);
  return fields;
}

// The moment at which UTC shows these fields; none for a field out of its range and for years
// outside 1601 to 30827.
constexpr std::optional<datetime_t> JoinTime(const SystemTime& fields) {
  const unsigned month = fields.month - 1u;
  if (fields.year < 1601 || fields.year > 30'827 || fields.day < 1 ||
      fields.day > DaysInMonth(month, fields.year) || fields.hour > 23 || fields.minute > 59 ||
      fields.second > 59 || fields.millisecond > 999) {
    return std::nullopt;
  }
  const std::uint64_t years = fields.year - 1601u;
  const std::uint64_t days = years * 365 + years / 4 - years / 100 + years / 400 +
                             DaysBeforeMonth(month, fields.year) + fields.day - 1;
  return datetime_t{days * kDay + fields.hour * kHour + fields.minute * kMinute +
                    fields.second * kSecond + fields.millisecond * kMillisecond};
}

}  // namespace datetime
}  // namespace oxu
