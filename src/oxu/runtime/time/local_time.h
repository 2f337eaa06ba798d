// Local time, by the rules of the system's time zone that hold at the moment in question.
//
// A wall clock that is set back shows some times twice, and one that is set forward skips some.
// Both are taken as the time of the clock that is further ahead, which is the one of the summer.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/datetime.h>

namespace oxu::datetime {

enum class ClockKind { kUtc, kLocal };

// The ticks to add to local time to get UTC, at the moment that the clock shows `time`. With
// `*daylight` false on entry, daylight saving is left out of account; else `*daylight` tells
// whether it is in force.
std::int64_t GetTimeZoneBias(datetime_t time, ClockKind clock, bool* daylight);

// Like FromCalendarFields, for fields in local time. What is before 1601 in UTC becomes its first
// moment.
datetime_t FromLocalCalendarFields(std::uint16_t year, std::uint16_t month, std::uint16_t day,
                                   std::uint16_t hour, std::uint16_t minute, std::uint16_t second,
                                   std::uint16_t millisecond, std::uint32_t microseconds);

}  // namespace oxu::datetime
