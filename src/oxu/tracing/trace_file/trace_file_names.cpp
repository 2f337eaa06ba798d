/*
 * Writes and recognises the names of trace files. MakeStem and Complete put a name together;
 * Include, TimeOf and IndexOf take one apart by the patterns below. Widths and separators stand in
 * both halves, so a change to one needs the same change in the other, or the series no longer
 * finds its own files.
 */
#include "oxu/tracing/trace_file/trace_file_names.h"

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/format.h>

namespace oxu {
namespace {

constexpr wstring_view_t kEnding = u".log";

// Each "0" stands for a digit.
constexpr wstring_view_t kTime = u"0000-00-00T000000";
constexpr wstring_view_t kProcessId = u".0000000";
constexpr wstring_view_t kIndex = u"_0000";

// Takes the pattern from the beginning of a text, if it is there.
bool Take(wstring_view_t pattern, wstring_view_t* text) {
  // The text is shortened only after the whole pattern has matched; on failure it stays as it was.
  if (text->size() < pattern.size()) return false;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const char16_t ch = (*text)[i];
    if (pattern[i] == u'0' ? !text::IsDigit(ch) : ch != pattern[i]) return false;
  }
  text->remove_prefix(pattern.size());
  return true;
}

// For at most four digits, since five could overflow the 16 bits. The caller has checked that they
// are digits.
std::uint16_t ReadNumber(wstring_view_t digits) {
  std::uint16_t number = 0;
  for (const char16_t digit : digits)
    number = static_cast<std::uint16_t>(number * 10 + digit - u'0');
  return number;
}

void AppendNumber(wstring_t& text, std::uint32_t number, std::int32_t width) {
  WideStringFormatter(text, {.width = width, .fill = '0'}).WriteUnsigned(number, 10);
}

}  // namespace

// For base2024-03-09T140507_0001.log the time is taken first, and _0001.log is left for IndexOf,
// which accepts it after an empty stem. Without with_process_id_, a name that has a process id
// fails there.
bool TraceFileNames::Include(wstring_view_t name) const {
  if (!name.starts_with(base_)) return false;
  wstring_view_t rest = name.substr(base_.size());
  if (!fixed_ && !Take(kTime, &rest)) return false;
  if (!fixed_ && with_process_id_ && !Take(kProcessId, &rest)) return false;
  return IndexOf(rest, {}).has_value();
}

std::optional<datetime_t> TraceFileNames::TimeOf(wstring_view_t name) const {
  if (fixed_ || !name.starts_with(base_)) return std::nullopt;
  const wstring_view_t time = name.substr(base_.size());
  wstring_view_t rest = time;
  if (!Take(kTime, &rest)) return std::nullopt;
  datetime::SystemTime fields;
  // The offsets are those of the fields in kTime: the month follows four digits and a dash, so it
  // begins at 5.
  fields.year = ReadNumber(time.substr(0, 4));
  fields.month = ReadNumber(time.substr(5, 2));
  fields.day = ReadNumber(time.substr(8, 2));
  fields.hour = ReadNumber(time.substr(11, 2));
  fields.minute = ReadNumber(time.substr(13, 2));
  fields.second = ReadNumber(time.substr(15, 2));
  return datetime::JoinTime(fields);
}

wstring_t TraceFileNames::MakeStem(datetime_t wall_time, std::uint32_t process_id) const {
  wstring_t stem(base_);
  // A fixed name uses neither argument, so callers may pass an empty time and 0.
  if (fixed_) return stem;
  const auto time = datetime::SplitTime(wall_time).value_or(datetime::SystemTime());
  AppendNumber(stem, time.year, 4);
  stem += u'-';
  AppendNumber(stem, time.month, 2);
  stem += u'-';
  AppendNumber(stem, time.day, 2);
  stem += u'T';
  AppendNumber(stem, time.hour, 2);
  AppendNumber(stem, time.minute, 2);
  AppendNumber(stem, time.second, 2);
  if (with_process_id_) {
    stem += u'.';
    AppendNumber(stem, process_id, 7);
  }
  return stem;
}

wstring_t TraceFileNames::Complete(wstring_view_t stem, int index) {
  wstring_t name(stem);
  if (index != 0) {
    name += u'_';
    // Padding to four digits makes the order of the texts that of the numbers, which the sorting
    // of the series relies on.
    AppendNumber(name, static_cast<std::uint32_t>(index), 4);
  }
  name += kEnding;
  return name;
}

std::optional<int> TraceFileNames::IndexOf(wstring_view_t name, wstring_view_t stem) {
  if (!name.starts_with(stem)) return std::nullopt;
  const wstring_view_t rest = name.substr(stem.size());
  // A bare ending is index 0, the counterpart of Complete.
  if (rest == kEnding) return 0;
  wstring_view_t ending = rest;
  if (!Take(kIndex, &ending) || ending != kEnding) return std::nullopt;
  return ReadNumber(rest.substr(1, 4));
}

}  // namespace oxu
