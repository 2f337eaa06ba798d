// The conversions of <oxu/runtime/value/datetime.h> for callers that have no use for times without
// a calendar form: what cannot be converted raises TimeSystemError.
#pragma once

#include <cstdint>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/value/datetime.h>

namespace oxu::datetime {

class [[gnu::visibility("default")]] TimeSystemError : public SystemException {
 public:
  using SystemException::SystemException;
};

SystemTime ToSystemTime(datetime_t time);
datetime_t FromSystemTime(const SystemTime& fields);

// In UTC.
CalendarFields ToCalendarFields(datetime_t time);

// Takes the fields as UTC. Months are counted from 0.
datetime_t FromCalendarFields(std::uint16_t year, std::uint16_t month, std::uint16_t day,
                              std::uint16_t hour, std::uint16_t minute, std::uint16_t second,
                              std::uint16_t millisecond, std::uint32_t microseconds);

// Seconds since 1970, at most 922'337'203'685 before or after it. Those before 1601 give the far
// future: stored times rely on it.
datetime_t FromUnixTime(std::int64_t seconds);

}  // namespace oxu::datetime
