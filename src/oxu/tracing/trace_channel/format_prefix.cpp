/*
 * Expands a format into the text before a trace line, in a buffer of fixed size. TraceFormatPrefix
 * walks the format once: a percent sign leads to AddValue, a backslash to AddEscape, and other
 * characters are copied. The first value without room ends the walk, while single characters are
 * just left out when room is short.
 */
#include "oxu/tracing/trace_channel/format_prefix.h"

#include <cstring>
#include <string>

#include <oxu/runtime/text/format.h>
#include <oxu/runtime/value/datetime.h>

#include "platform/process/computer_name.h"

namespace oxu {
namespace {

// Asked for once, on first use; later lines reuse the answer.
std::string_view KnownComputerName() {
  // Never destroyed, for lines are written while the process ends.
  static const auto& name = *new std::string(platform::ComputerName());
  return name.empty() ? "unknown" : std::string_view(name);
}

// Gives 09:05:07.042, for example. Stops at the first part without room, and the parts before it
// stay.
bool AddTimeOfDay(TracePrefix& prefix, const datetime::SystemTime& time) {
  return prefix.AddNumber(time.hour, 2) && prefix.Add(":") && prefix.AddNumber(time.minute, 2) &&
         prefix.Add(":") && prefix.AddNumber(time.second, 2) && prefix.Add(".") &&
         prefix.AddNumber(time.millisecond, 3);
}

// False when there was no room for the value.
bool AddValue(TracePrefix& prefix, char sign, const TraceChannelRecord& record,
              const datetime::SystemTime& time) {
  // Case matters: M is the minute, m the month.
  switch (sign) {
    case '%':
      prefix.AddCharacter('%');
      return true;
    case 'C':
      return prefix.Add(record.component);
    case 'D':
      return prefix.AddNumber(record.extra);
    case 'H':
      return prefix.AddNumber(time.hour, 2);
    case 'I': {
      // In hexadecimal: thread 4660 becomes 0x1234.
      const detail::Digits<char> digits(record.thread_id, 16);
      return prefix.Add("0x") && prefix.Add({digits.data(), digits.size()});
    }
    case 'M':
      return prefix.AddNumber(time.minute, 2);
    case 'N':
      return prefix.Add(KnownComputerName());
    case 'P':
      return prefix.AddNumber(record.process_id);
    case 'S':
      return prefix.AddNumber(time.second, 2);
    case 'X':
      return AddTimeOfDay(prefix, time);
    case 'Y':
      return prefix.AddNumber(time.year, 4);
    case 'd':
      return prefix.AddNumber(time.day, 2);
    case 'i':
      return prefix.AddNumber(time.millisecond, 3);
    case 'm':
      return prefix.AddNumber(time.month, 2);
    case 'p':
      return prefix.Add(TraceLevelName(record.level));
  }
  // An unknown sign stays as it was written, so %Q gives %Q, and the walk goes on.
  prefix.AddCharacter('%');
  prefix.AddCharacter(sign);
  return true;
}

void AddEscape(TracePrefix& prefix, char escaped) {
  constexpr std::string_view kLetters = "\"'?\\abfnrtv";
  constexpr std::string_view kMeanings = "\"'?\\\a\b\f\n\r\t\v";
  // Both strings have the same order: n is at index 7 in kLetters, and so is the line feed in
  // kMeanings. They must be changed together.
  const std::size_t index = kLetters.find(escaped);
  if (index != kLetters.npos) return prefix.AddCharacter(kMeanings[index]);
  prefix.AddCharacter('\\');
  prefix.AddCharacter(escaped);
}

}  // namespace

bool TracePrefix::Add(std::string_view text) {
  // Keeps one place for the terminator: an empty prefix takes 1023 characters, but not 1024. So
  // size_ stays below kSize and the subtraction can't wrap.
  if (text.size() >= kSize - size_) return false;
  text.copy(text_ + size_, text.size());
  size_ += text.size();
  text_[size_] = 0;
  return true;
}

bool TracePrefix::AddNumber(std::uint64_t number, std::size_t width) {
  const detail::Digits<char> digits(number, 10);
  // The longest 64-bit number has 20 digits. Only the first four places are preset to '0', which
  // covers widths up to 4. For 7 with width 3, two zeros stay and the digit goes to index 2: 007.
  // Longer numbers aren't cut.
  char padded[20] = {'0', '0', '0', '0'};
  const std::size_t zeros = width > digits.size() ? width - digits.size() : 0;
  std::memcpy(padded + zeros, digits.data(), digits.size());
  return Add({padded, zeros + digits.size()});
}

TracePrefix TraceFormatPrefix(string_view_t format, const TraceChannelRecord& record) {
  // A time that can't be split counts as a default SystemTime, so the line still gets its prefix.
  const auto time = datetime::SplitTime({record.time}).value_or(datetime::SystemTime());
  TracePrefix prefix;
  for (const char* at = format.begin(); at != format.end(); ++at) {
    // A percent sign or backslash at the very end has nothing to act on and is copied as it is;
    // ++at would otherwise step onto the end and read there.
    const bool is_last = at + 1 == format.end();
    if (*at == '%' && !is_last) {
      if (!AddValue(prefix, *++at, record, time)) break;
    } else if (*at == '\\' && !is_last) {
      AddEscape(prefix, *++at);
    } else {
      prefix.AddCharacter(*at);
    }
  }
  return prefix;
}

std::string_view TraceLevelName(std::uint32_t level) {
  constexpr std::string_view kNames[] = {"NON", "ALW", "CRT", "ERR", "DNG", "WRN",
                                         "IMP", "INF", "DBG", "PRN", "ANY"};
  // 1099 is still ANY, by index 10; from 1100 on it is UNK.
  return level / 100 < std::size(kNames) ? kNames[level / 100] : "UNK";
}

}  // namespace oxu
