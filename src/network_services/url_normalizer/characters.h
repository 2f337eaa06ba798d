// The classes of characters that URLs are read by. They take bytes and UTF-16 units alike.
#pragma once

#include <string_view>
#include <type_traits>

#include <oxu/runtime/text/ascii.h>

namespace network_services::url_normalizer {

using oxu::text::HexDigitValue;
using oxu::text::IsDigit;
using oxu::text::IsLetter;
using oxu::text::ToLowerAscii;

template <class Char>
constexpr char32_t CodeOf(Char character) {
  return static_cast<std::make_unsigned_t<Char>>(character);
}

constexpr bool IsControl(char32_t c) { return c < 0x20 || c == 0x7F; }

constexpr bool IsOneOf(char32_t c, std::string_view ascii) {
  return c < 0x80 && ascii.find(static_cast<char>(c)) != ascii.npos;
}

// What must stay escaped between "//" and the path: written out, it would make the URL name
// another host.
constexpr bool EndsOrSplitsAuthority(char32_t c) {
  return IsControl(c) || IsOneOf(c, " /\\?#@:[]%");
}

// The byte of the escape that the text begins with; -1 when it begins with none.
template <class Char>
constexpr int EscapedByte(std::basic_string_view<Char> text) {
  if (text.size() < 3 || text[0] != '%') return -1;
  const int high = HexDigitValue(text[1]);
  const int low = HexDigitValue(text[2]);
  return high >= 0 && low >= 0 ? high * 16 + low : -1;
}

enum class LetterCase { kLower, kUpper };

template <class String>
void AppendEscape(unsigned char byte, LetterCase letters, String& out) {
  const char* const digits =
      letters == LetterCase::kLower ? oxu::text::kLowerHexDigits : oxu::text::kUpperHexDigits;
  out.push_back('%');
  out.push_back(digits[byte >> 4]);
  out.push_back(digits[byte & 0xF]);
}

}  // namespace network_services::url_normalizer
