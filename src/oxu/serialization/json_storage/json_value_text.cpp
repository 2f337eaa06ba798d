/*
 * Converts between variants and the text of JSON values. JsonMaker writes and ValueReader reads,
 * each with overloads by content type that are chosen when the variant is visited. Numbers and
 * booleans become bare words; strings, times and bytes become quoted text. Reading goes by the
 * type that the variant already has, and only an empty variant gets one picked by FittingValue
 * first. Whether the JSON value was a word or a string matters only for that pick.
 */
#include "oxu/serialization/json_storage/json_value_text.h"

#include <charconv>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>
#include <type_traits>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/text_convert.h>
#include <oxu/runtime/value/datetime.h>

#include "oxu/serialization/storage/double_text.h"

namespace oxu {
namespace {

using Utf8 = text::Utf8CharConverter;
using Utf16 = text::Utf16CharConverter;
using TimeText = fixed_string_t<47>;

// 2024-01-02 03:04:05.000005, in UTC, and nothing for the invalid time. None for a time that the
// calendar doesn't reach.
std::optional<TimeText> TimeToText(datetime_t time) {
  TimeText text;
  if (!time.IsValid()) return text;
  const std::optional<datetime::SystemTime> fields = datetime::SplitTime(time);
  if (!fields) return std::nullopt;
  // A tick is a tenth of a microsecond: 52 ticks past the second give 5, written .000005, and the
  // other 2 ticks are lost.
  const std::uint64_t microseconds = time.ticks % datetime::kSecond / 10;
  const struct {
    std::uint64_t number;
    std::ptrdiff_t width;
    std::string_view before;
  } kParts[] = {{fields->year, 1, ""},  {fields->month, 2, "-"},  {fields->day, 2, "-"},
                {fields->hour, 2, " "}, {fields->minute, 2, ":"}, {fields->second, 2, ":"},
                {microseconds, 6, "."}};
  for (const auto& part : kParts) {
    char digits[20];
    const char* const end = std::to_chars(digits, std::end(digits), part.number).ptr;
    text.append(part.before);
    // Month 3 gets one zero and becomes "-03"; the year, with width 1, is never padded.
    for (std::ptrdiff_t width = end - digits; width < part.width; ++width) text.append('0');
    text.append(std::string_view(digits, end - digits));
  }
  return text;
}

// Takes pieces from the front of a text.
class Scanner {
 public:
  explicit Scanner(string_view_t text) : at_(text.begin()), end_(text.end()) {}

  bool IsAtEnd() const { return at_ == end_; }

  bool Take(char ch) {
    if (at_ == end_ || *at_ != ch) return false;
    ++at_;
    return true;
  }
  // The unsigned types take no sign, so a '-' stays in the text for Take. A number too large for
  // its type fails.
  template <std::unsigned_integral Number>
  bool TakeNumber(Number* number) {
    const auto [next, error] = std::from_chars(at_, end_, *number);
    at_ = next;
    return error == std::errc();
  }

 private:
  const char* at_;
  const char* const end_;
};

bool ReadTime(string_view_t text, datetime_t* time) {
  if (text.empty()) {
    *time = datetime_t::Invalid();
    return true;
  }
  Scanner scanner(text);
  datetime::SystemTime fields;
  // Pieces are taken from left to right, and none needs leading zeros: "2024-1-2T3:4:5" is read
  // too.
  if (!scanner.TakeNumber(&fields.year) || !scanner.Take('-') ||
      !scanner.TakeNumber(&fields.month) || !scanner.Take('-') ||
      !scanner.TakeNumber(&fields.day) || !(scanner.Take(' ') || scanner.Take('T')) ||
      !scanner.TakeNumber(&fields.hour) || !scanner.Take(':') ||
      !scanner.TakeNumber(&fields.minute) || !scanner.Take(':') ||
      !scanner.TakeNumber(&fields.second)) {
    return false;
  }
  // All digits count as microseconds, however many there are: ".5" are five.
  std::uint32_t microseconds = 0;
  if (scanner.Take('.') && !scanner.TakeNumber(&microseconds)) return false;

  std::int64_t offset = 0;
  const bool is_ahead = scanner.Take('+');
  if (is_ahead || scanner.Take('-')) {
    std::uint8_t hours = 0;
    std::uint8_t minutes = 0;
    if (!scanner.TakeNumber(&hours) || !scanner.Take(':') || !scanner.TakeNumber(&minutes)) {
      return false;
    }
    // 12:00:00+02:00 is 10:00:00 in UTC, so an offset ahead is subtracted.
    offset = datetime::MakeDuration(0, hours, minutes) * (is_ahead ? -1 : 1);
  } else {
    // The Z may be missing; the time counts as UTC either way.
    scanner.Take('Z');
  }
  const std::optional<datetime_t> local = datetime::JoinTime(fields);
  if (!scanner.IsAtEnd() || !local) return false;
  const std::int64_t ticks =
      static_cast<std::int64_t>(local->ticks) + std::int64_t{microseconds} * 10 + offset;
  time->ticks = static_cast<std::uint64_t>(ticks);
  // An offset can carry a time to before tick 0, which the unsigned ticks can't hold.
  return ticks >= 0;
}

struct JsonMaker {
  result_t operator()(bool flag) const { return Make(flag ? "true" : "false", false); }
  template <std::integral Number>
  result_t operator()(Number number) const {
    // Enough for the longest 64-bit numbers: -9223372036854775808 has 20 characters.
    char digits[20];
    const char* const end = std::to_chars(digits, std::end(digits), number).ptr;
    return Make({digits, end}, false);
  }
  result_t operator()(double number) const { return Make(DoubleToText(number), false); }
  result_t operator()(datetime_t time) const {
    const std::optional<TimeText> text = TimeToText(time);
    return text ? Make(*text, true) : eOutOfRange;
  }
  result_t operator()(const string_t& string) const { return Make(string, true); }
  result_t operator()(const wstring_t& string) const { return Make(text::ToUtf8(string), true); }
  // 0a ff 10
  result_t operator()(const byte_range_t& bytes) const {
    string_t text;
    // Each byte takes two digits and a space, less the last space: 3 bytes make 8 characters.
    // Empty input is set apart, as 0 - 1 would wrap around.
    text.resize_uninitialized(bytes.empty() ? 0 : bytes.size() * 3 - 1);
    char* out = text.data();
    for (const std::uint8_t& byte : bytes) {
      if (&byte != bytes.begin()) *out++ = ' ';
      *out++ = text::kLowerHexDigits[byte >> 4];
      *out++ = text::kLowerHexDigits[byte & 0xF];
    }
    return Make(text, true);
  }
  result_t operator()(const vector_t<std::uint8_t>& bytes) const {
    return (*this)(byte_range_t(bytes));
  }
  // A float would match this template better than double, so arithmetic types are barred from it.
  template <class Other>
  requires(!std::is_arithmetic_v<Other>) result_t operator()(const Other&) const {
    return eNotInitialized;
  }

  result_t Make(string_view_t text, bool quoted) const {
    *json = JsonValue(JsonText{text, quoted});
    return sOk;
  }

  JsonValue* json;
};

// Numbers that are too large lose their highest digits.
template <std::integral Number>
bool ReadNumber(string_view_t text, Number* number) {
  // Unsigned arithmetic wraps around without undefined behaviour, also for the sign: "-1" becomes
  // 2^64 - 1, which is -1 again in a signed type. "300" read into 8 unsigned bits gives 44.
  const bool is_negative = text.starts_with('-');
  if (is_negative) text.remove_prefix(1);
  std::uint64_t value = 0;
  for (const char ch : text) {
    if (ch < '0' || ch > '9') return false;
    value = value * 10 + (ch - '0');
  }
  // Comes after the sign is cut off, so "-" fails like an empty text.
  if (text.empty()) return false;
  *number = static_cast<Number>(is_negative ? 0 - value : value);
  return true;
}

// Calls `take(byte)` for each group of one or two digits, until that answers other than sOk.
template <class Take>
result_t ReadBytes(string_view_t text, Take take) {
  const char* at = text.begin();
  for (;;) {
    while (at != text.end() && *at == ' ') ++at;
    if (at == text.end()) return sOk;
    std::uint8_t byte = 0;
    const auto [next, error] = std::from_chars(at, text.end(), byte, 16);
    // The length must be checked as well: "0a1" is 161 and fits a byte, but isn't a group of one
    // or two digits.
    if (error != std::errc() || next - at > 2 || (next != text.end() && *next != ' ')) {
      return eUnexpected;
    }
    at = next;
    if (const result_t result = take(byte); result != sOk) return result;
  }
}

struct ValueReader {
  result_t operator()(bool& flag) const {
    if (text != "true" && text != "false") return eUnexpected;
    flag = text == "true";
    return sOk;
  }
  template <std::integral Number>
  result_t operator()(Number& number) const {
    return Checked(ReadNumber(text, &number));
  }
  result_t operator()(double& number) const { return Checked(ReadDouble(text, &number)); }
  result_t operator()(datetime_t& time) const { return Checked(ReadTime(text, &time)); }
  result_t operator()(string_t& string) const {
    string.assign(text);
    return sOk;
  }
  result_t operator()(wstring_t& string) const {
    return Checked(Succeeded(text::ConvertEx<Utf8, Utf16>(text, string)));
  }
  // Bytes that their owner lets be overwritten.
  result_t operator()(byte_range_t& bytes) const {
    // Writes straight into the caller's bytes and then shrinks the range to what was filled: "0a
    // ff" in 4 bytes leaves a range of 2. On failure the range stays, though bytes may have been
    // overwritten.
    auto* out = const_cast<std::uint8_t*>(bytes.begin());
    const result_t result = ReadBytes(text, [&](std::uint8_t byte) {
      if (out == bytes.end()) return eOutOfSpace;
      *out++ = byte;
      return sOk;
    });
    if (result == sOk) bytes = {bytes.begin(), out};
    return result;
  }
  result_t operator()(vector_t<std::uint8_t>& bytes) const {
    bytes.clear();
    return ReadBytes(text, [&](std::uint8_t byte) {
      bytes.push_back(byte);
      return sOk;
    });
  }
  template <class Other>
  requires(!std::is_arithmetic_v<Other>) result_t operator()(Other&) const {
    return eNotInitialized;
  }

  static result_t Checked(bool is_read) { return is_read ? sOk : eUnexpected; }

  string_view_t text;
};

// Whether a decimal number, by its length and else by its digits, is not above a limit.
bool IsAtMost(string_view_t number, string_view_t limit) {
  // Digits of equal length compare like their numbers. With a '-' in both it is the magnitude that
  // counts.
  return number.size() < limit.size() || (number.size() == limit.size() && number <= limit);
}

// A value of the type that fits a text.
variant_t FittingValue(const JsonValue& json) {
  // Only the type of the answer matters; ReadJsonValue fills in the content.
  const string_view_t text = json.text();
  if (json.kind() == JsonValue::kString) return wstring_t();
  // Must come before the search for an 'e', which both words contain.
  if (text == "true" || text == "false") return false;
  if (text.find_first_of(".eE") != npos) return 0.0;
  if (text.starts_with('-')) {
    // -2147483648 is one past this limit and so becomes a std::int64_t.
    if (IsAtMost(text, "-2147483647")) return std::int32_t{0};
    if (IsAtMost(text, "-9223372036854775807")) return std::int64_t{0};
    return 0.0;
  }
  if (IsAtMost(text, "4294967295")) return std::uint32_t{0};
  if (IsAtMost(text, "18446744073709551615")) return std::uint64_t{0};
  return 0.0;
}

}  // namespace

result_t ToJson(const variant_t& value, JsonValue* json) {
  result_t result = eNotInitialized;
  value.Visit([&](const auto& content) { result = JsonMaker{json}(content); });
  return result;
}

result_t ReadJsonValue(const JsonValue& json, variant_t* value) {
  // A variant that holds something keeps its type: a std::uint32_t reads 12 from the string "12"
  // as well as from the word.
  if (value->tag() == types::kVariantEmpty) *value = FittingValue(json);
  result_t result = eNotInitialized;
  value->Visit([&](auto& target) { result = ValueReader{json.text()}(target); });
  return result;
}

}  // namespace oxu
