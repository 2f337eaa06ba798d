/*
 * Composes the header and footer of a trace file. Both start from the current UTC time, which
 * ToWallTime shifts to local time and ToSeconds cuts to whole seconds; the header also derives its
 * zone from the difference of the two.
 */
#include "oxu/tracing/trace_file/trace_file_text.h"

#include <oxu/runtime/text/format.h>

#include "oxu/runtime/process/product_version.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/time/local_time.h"
#include "platform/process/clock.h"
#include "platform/process/identity.h"

namespace oxu {
namespace {

// 2024-01-31 23:59:59
fixed_string_t<19> ToSeconds(datetime_t time) {
  fixed_string_t<19> text;
  const auto fields = datetime::SplitTime(time).value_or(datetime::SystemTime());
  // The capacity of 19 drops whatever follows the seconds.
  text.assign(std::string_view(datetime::ToText(fields)).substr(0, text.capacity()));
  return text;
}

// "Z" or +01:00
void AppendZone(string_t& text, std::int64_t offset) {
  if (offset == 0) {
    text += 'Z';
    return;
  }
  // An offset of minus 210 minutes gives 3 and 30, written as -03:30.
  const std::int64_t minutes = (offset < 0 ? -offset : offset) / datetime::kMinute;
  StringFormatter number(text, {.width = 2, .fill = '0'});
  text += offset < 0 ? '-' : '+';
  number.WriteUnsigned(minutes / 60 % 24, 10);
  text += ':';
  number.WriteUnsigned(minutes % 60, 10);
}

}  // namespace

datetime_t ToWallTime(datetime_t time) {
  platform::ReadTimeZone();
  bool daylight = true;
  const std::int64_t bias = datetime::GetTimeZoneBias(time, datetime::ClockKind::kUtc, &daylight);
  // The bias is UTC minus local time: at +01:00 it is minus 60 minutes, and subtracting it, by
  // unsigned wraparound, adds the hour.
  return {time.ticks - static_cast<std::uint64_t>(bias)};
}

string_t MakeTraceFileHeader(string_view_t text) {
  // Read once, so that both times and the zone belong to the same moment.
  const datetime_t now = datetime::Current();
  const datetime_t wall = ToWallTime(now);
  const std::uint32_t process = platform::CurrentProcessId();

  string_t header("OBR TRACE FILE\t Tracer version: ");
  header += GetThisModuleProductVersion();
  header += "  UTC time: ";
  header += ToSeconds(now);
  header += "  Local time: ";
  header += ToSeconds(wall);
  AppendZone(header, static_cast<std::int64_t>(wall.ticks - now.ticks));
  header += "  PID: ";
  StringFormatter(header).WriteUnsigned(process, 10);
  header += "(0x";
  StringFormatter(header).WriteUnsigned(process, 16);
  header += ")\r\n";
  if (!text.empty()) {
    header += text;
    header += "\r\n";
  }
  header += "\r\n";
  return header;
}

TraceFileFooter MakeTraceFileFooter() {
  // 31 characters, 19 of time and 2 of line end fill the 52 exactly. Other wording needs another
  // size in the header.
  TraceFileFooter footer;
  footer.append("End of trace file, local time: ");
  footer.append(ToSeconds(ToWallTime(datetime::Current())));
  footer.append("\r\n");
  return footer;
}

}  // namespace oxu
