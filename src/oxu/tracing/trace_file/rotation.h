// When a trace file is old enough for the next one.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/datetime.h>

namespace oxu {

// Whether the TraceFilePeriod of a file is over at the time of a line. Both times are those on the
// wall.
bool IsPeriodOver(std::uint32_t period, datetime_t begun, datetime_t line);

}  // namespace oxu
