// Records to write, and what trace files have of them.
#pragma once

#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/runtime/value/datetime.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/time/local_time.h"

inline oxu::TraceChannelRecord Line(std::string_view message,
                                    oxu::datetime_t time = oxu::datetime::Current(),
                                    std::uint32_t level = oxu::kTraceInfo) {
  oxu::TraceChannelRecord record;
  record.prefix = std::string_view("INF\t");
  record.message = record.line = message;
  record.level = level;
  record.time = time.ticks;
  return record;
}

// The moment at which a clock on the wall shows this.
inline oxu::datetime_t WallTime(std::uint16_t year, std::uint16_t month, std::uint16_t day,
                                std::uint16_t hour = 12, std::uint16_t minute = 0,
                                std::uint16_t second = 0) {
  return oxu::datetime::FromLocalCalendarFields(year, month - 1, day, hour, minute, second, 0, 0);
}

// The messages in a file. Whatever is neither one of them nor header or footer is given as it is,
// so that it shows.
inline std::vector<std::string> MessagesIn(const std::string& content) {
  std::vector<std::string> messages;
  std::istringstream lines(content);
  for (std::string line; std::getline(lines, line);) {
    if (line.ends_with('\r')) line.pop_back();
    if (line.starts_with("INF\t")) {
      messages.push_back(line.substr(4));
    } else if (!line.empty() && !line.starts_with("OBR TRACE FILE\t") &&
               !line.starts_with("End of trace file, local time: ")) {
      messages.push_back("other: " + line);
    }
  }
  return messages;
}
