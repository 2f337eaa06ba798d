#include "oxu/tracing/trace_file/rotation.h"

#include <tuple>

#include <oxu/tracing/trace_channel.h>

namespace oxu {

bool IsPeriodOver(std::uint32_t period, datetime_t begun, datetime_t line) {
  // A thread may have written its line just before the one that began the file, and come later.
  // Only a clock that was set back makes greater differences.
  if (line < begun && begun.ticks - line.ticks < datetime::kMinute) return false;

  const auto a = datetime::SplitTime(begun).value_or(datetime::SystemTime());
  const auto b = datetime::SplitTime(line).value_or(datetime::SystemTime());
  const bool other_month = std::tie(a.year, a.month) != std::tie(b.year, b.month);
  constexpr std::uint16_t kMonday = 1;
  switch (period) {
    case kTraceFileMonthly:
      return other_month;
    case kTraceFileWeekly:
      return line.ticks - begun.ticks > 7 * datetime::kDay ||
             (b.day_of_week == kMonday && a.day_of_week != kMonday);
    case kTraceFileDaily:
      return other_month || a.day != b.day;
    case kTraceFileHourly:
      return other_month || a.day != b.day || a.hour != b.hour;
  }
  return false;
}

}  // namespace oxu
