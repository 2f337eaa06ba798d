/*
 * Turns the empty results of SplitTime and JoinTime into a TimeSystemError whose text holds the
 * rejected value. The conversions of calendar fields build on these two and shift the month
 * between counts from 1 and from 0. FromUnixTime is arithmetic alone and checks its own range.
 */
#include "oxu/runtime/time/calendar.h"

#include <oxu/runtime/text/format.h>

namespace oxu::datetime {

SystemTime ToSystemTime(datetime_t time) {
  if (const std::optional<SystemTime> fields = SplitTime(time)) return *fields;
  wstring_t message = u"Cannot convert a file time to system time format: ";
  WideStringFormatter(message).WriteUnsigned(time.ticks, 10);
  throw TimeSystemError(eInvalidArgument, std::move(message));
}

datetime_t FromSystemTime(const SystemTime& fields) {
  if (const std::optional<datetime_t> time = JoinTime(fields)) return *time;
  wstring_t message = u"Cannot convert system time to file time: ";
  WideStringFormatter(message).WriteText(ToText(fields).c_str());
  throw TimeSystemError(eInvalidArgument, std::move(message));
}

CalendarFields ToCalendarFields(datetime_t time) {
  const SystemTime fields = ToSystemTime(time);
  // 1 February comes as month 2 and leaves as month 1; its day of the year counts from 0 too: 31 +
  // 1 - 1 = 31.
  const unsigned month = fields.month - 1u;
  return {
      .year = fields.year,
      .month = static_cast<std::uint16_t>(month),
      .day = fields.day,
      .hour = fields.hour,
      .minute = fields.minute,
      .second = fields.second,
      .millisecond = fields.millisecond,
      .day_of_year =
          static_cast<std::uint16_t>(DaysBeforeMonth(month, fields.year) + fields.day - 1),
      .day_of_week = fields.day_of_week,
  };
}

datetime_t FromCalendarFields(std::uint16_t year, std::uint16_t month, std::uint16_t day,
                              std::uint16_t hour, std::uint16_t minute, std::uint16_t second,
                              std::uint16_t millisecond, std::uint32_t microseconds) {
  const datetime_t time = FromSystemTime({.year = year,
                                          .month = static_cast<std::uint16_t>(month + 1),
                                          .day = day,
                                          .hour = hour,
                                          .minute = minute,
                                          .second = second,
                                          .millisecond = millisecond});
  // Added after the conversion, so a second or more carries over: 1'500'000 microseconds add
  // 15'000'000 ticks.
  return {time.ticks + std::uint64_t{microseconds} * 10};
}

datetime_t FromUnixTime(std::int64_t seconds) {
  constexpr std::int64_t kMost = 922'337'203'685;
  if (seconds < -kMost || seconds > kMost) {
    throw TimeSystemError(eInvalidArgument, "Invalid timestamp: epoch");
  }
  // Before 1601 the sum is negative and the cast wraps it: one second earlier gives 2^64 -
  // 10'000'000 ticks. The product is unsigned because the latest accepted times exceed a signed
  // 64-bit integer.
  return {static_cast<std::uint64_t>(seconds + kUnixEpochSeconds) * kSecond};
}

}  // namespace oxu::datetime
