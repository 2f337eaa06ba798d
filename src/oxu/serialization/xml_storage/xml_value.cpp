#include "oxu/serialization/xml_storage/xml_value.h"

#include <charconv>
#include <concepts>
#include <cstdint>
#include <iterator>
#include <type_traits>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/format.h>
#include <oxu/runtime/text/text_convert.h>

#include "oxu/serialization/storage/double_text.h"
#include "oxu/serialization/xml_storage/byte_char_converter.h"

namespace oxu {
namespace {

using Utf8 = text::Utf8CharConverter;
using Utf16 = text::Utf16CharConverter;

struct TextWriter {
  template <std::integral Number>
  void operator()(Number number) const {
    if constexpr (std::is_same_v<Number, bool>) {
      text = number ? "1" : "0";
    } else {
      CompactStringFormatter(text).WriteUnsigned(number, 10);
    }
  }
  void operator()(datetime_t time) const { (*this)(time.ticks); }
  void operator()(double number) const { text = DoubleToText(number); }
  void operator()(const string_t& string) const {
    ThrowIfFailed(text::ConvertEx<ByteCharConverter, Utf8>(string, text));
  }
  void operator()(const wstring_t& string) const {
    ThrowIfFailed(text::ConvertEx<Utf16, Utf8>(string, text));
  }
  void operator()(const byte_range_t& bytes) const {
    text.resize_uninitialized(bytes.size() * 2);
    char* out = text.data();
    for (const std::uint8_t byte : bytes) {
      *out++ = text::kUpperHexDigits[byte >> 4];
      *out++ = text::kUpperHexDigits[byte & 0xF];
    }
  }
  void operator()(const vector_t<std::uint8_t>& bytes) const { (*this)(byte_range_t(bytes)); }
  template <class Other>
  requires(!std::is_arithmetic_v<Other>) void operator()(const Other&) const {}

  compact_string_t& text;
};

// Takes the digits after blanks, signs and "0x"; what follows them is ignored. Numbers above 2^64
// lose their highest digits.
bool ReadNumber(string_view_t text, std::uint64_t* number) {
  const char* at = text.begin();
  while (at != text.end() && (*at == ' ' || *at == '\t' || *at == '+')) ++at;
  const bool is_negative = at != text.end() && *at == '-';
  if (is_negative) ++at;
  unsigned base = 10;
  if (text.end() - at > 1 && at[0] == '0' && (at[1] | 0x20) == 'x') {
    base = 16;
    at += 2;
  }
  const char* const first = at;
  std::uint64_t value = 0;
  for (; at != text.end(); ++at) {
    unsigned digit = 0;
    if (std::from_chars(at, at + 1, digit, static_cast<int>(base)).ec != std::errc()) break;
    value = value * base + digit;
  }
  *number = is_negative ? 0 - value : value;
  return at != first;
}

// Two digits for each byte. `bytes` has room for them.
bool ReadBytes(string_view_t text, std::uint8_t* bytes) {
  for (const char* at = text.begin(); at != text.end(); at += 2, ++bytes) {
    if (std::from_chars(at, at + 2, *bytes, 16).ptr != at + 2) return false;
  }
  return true;
}

// Answers false when the text is no value of that type.
struct ValueReader {
  template <std::integral Number>
  bool operator()(Number& number) const {
    std::uint64_t bits = 0;
    if (!ReadNumber(text, &bits)) return false;
    number = std::is_same_v<Number, bool> ? static_cast<std::uint32_t>(bits) != 0
                                          : static_cast<Number>(bits);
    return true;
  }
  bool operator()(datetime_t& time) const { return (*this)(time.ticks); }
  bool operator()(double& number) const { return ReadDouble(text, &number); }
  bool operator()(string_t& string) const {
    return Succeeded(text::ConvertEx<Utf8, ByteCharConverter>(text, string));
  }
  bool operator()(wstring_t& string) const {
    return Succeeded(text::ConvertEx<Utf8, Utf16>(text, string));
  }
  // Bytes that their owner lets be overwritten. No text leaves the range as it was.
  bool operator()(byte_range_t& bytes) const {
    if (text.empty()) return true;
    const std::size_t count = text.size() / 2;
    if (text.size() % 2 != 0 || count > bytes.size()) return false;
    if (!ReadBytes(text, const_cast<std::uint8_t*>(bytes.data()))) return false;
    bytes = bytes.first(count);
    return true;
  }
  bool operator()(vector_t<std::uint8_t>& bytes) const {
    if (text.size() % 2 != 0) return false;
    bytes.resize_uninitialized(text.size() / 2);
    return ReadBytes(text, bytes.data());
  }
  template <class Other>
  requires(!std::is_arithmetic_v<Other>) bool operator()(Other&) const { return true; }

  string_view_t text;
};

}  // namespace

compact_string_t ToXmlText(const variant_t& value) {
  compact_string_t text;
  value.Visit(TextWriter{text});
  return text;
}

result_t ReadXmlValue(string_view_t text, variant_t* value) {
  if (value->tag() == types::kVariantEmpty) *value = wstring_t();
  bool is_read = false;
  value->Visit([&](auto& target) { is_read = ValueReader{text}(target); });
  return is_read ? sOk : eInvalidType;
}

}  // namespace oxu
