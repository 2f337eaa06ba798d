// What stands in a trace file besides the lines.
#pragma once

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/datetime.h>

namespace oxu {

// What a file begins with, and what is written whenever it is continued: the version, the time, the
// process and, when it isn't empty, the text.
string_t MakeTraceFileHeader(string_view_t text);

// What ends a file that was closed in order. Always full.
using TraceFileFooter = fixed_string_t<52>;
TraceFileFooter MakeTraceFileFooter();

// What calendar and clock on the wall show at a moment, as the time at which they show it in UTC.
// By the time zone that the system has now, which may have changed.
datetime_t ToWallTime(datetime_t time);

}  // namespace oxu
