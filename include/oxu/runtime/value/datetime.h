// Times and the Gregorian calendar.
//
// The calendar is applied to all times, also to those before it was introduced. Nothing here
// raises, asks a clock or knows a time zone. Now is {(time(0) + kUnixEpochSeconds) * kSecond}.
#pragma once

#include <compare>
#include <concepts>
#include <cstdint>
#include <iterator>
#include <optional>
#include <string_view>

#include <oxu/runtime/text/fixed_string.h>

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

// Holds any fields, also those that are out of their range.
using TimeText = fixed_string_t<47>;

namespace detail {

constexpr void AppendNumber(TimeText& text, std::uint64_t number, int width) {
  char digits[20];
  char* first = std::end(digits);
  do {
    *--first = static_cast<char>('0' + number % 10);
    number /= 10;
  } while (number != 0 || std::end(digits) - first < width);
  text.append(std::string_view(first, std::end(digits) - first));
}

}  // namespace detail

// 2024-01-31 23:59:59.999, with another separator between day and hour if need be.
constexpr TimeText ToText(const SystemTime& fields, char separator = ' ') {
  const struct {
    std::uint16_t number;
    int width;
    char before;
  } kParts[] = {{fields.month, 2, '-'},  {fields.day, 2, '-'},    {fields.hour, 2, separator},
                {fields.minute, 2, ':'}, {fields.second, 2, ':'}, {fields.millisecond, 3, '.'}};
  TimeText text;
  detail::AppendNumber(text, fields.year, 4);
  for (const auto& part : kParts) {
    text.append(part.before);
    detail::AppendNumber(text, part.number, part.width);
  }
  return text;
}

// 2024-01-31T23:59:59.999+01:00, or with "Z" for UTC.
constexpr TimeText ToText(const CalendarTime& time) {
  const CalendarFields& fields = time.fields;
  TimeText text = ToText({.year = fields.year,
                          .month = static_cast<std::uint16_t>(fields.month + 1),
                          .day = fields.day,
                          .hour = fields.hour,
                          .minute = fields.minute,
                          .second = fields.second,
                          .millisecond = fields.millisecond},
                         'T');
  if (time.zone_offset == 0) {
    text.append('Z');
    return text;
  }
  const bool west = time.zone_offset < 0;
  const std::uint64_t bits = static_cast<std::uint64_t>(time.zone_offset);
  const std::uint64_t minutes = (west ? 0 - bits : bits) / kMinute;
  text.append(west ? '-' : '+');
  detail::AppendNumber(text, minutes / 60 % 24, 2);
  text.append(':');
  detail::AppendNumber(text, minutes % 60, 2);
  return text;
}

// In UTC. A time that the calendar does not reach is written as its number of ticks.
constexpr TimeText ToText(datetime_t time) {
  TimeText text;
  if (!time.IsValid()) {
    text.append("InvalidDateTime");
  } else if (const std::optional<SystemTime> fields = SplitTime(time)) {
    text = ToText(*fields, 'T');
    text.append('Z');
  } else {
    detail::AppendNumber(text, time.ticks, 1);
  }
  return text;
}

}  // namespace datetime

// Any stream that writes text writes times.
template <class Stream, class Time>
requires std::same_as<Time, datetime_t> || std::same_as<Time, CalendarTime> Stream& operator<<(
    Stream& stream, const Time& time) {
  stream << std::string_view(datetime::ToText(time));
  return stream;
}

}  // namespace oxu
