// Classes of ASCII characters, the same in every locale, and trimming by them. They take bytes and
// UTF-16 units alike; what is beyond ASCII is in no class and has no other case.
#pragma once

#include <string_view>

namespace oxu::text {

constexpr bool IsDigit(char32_t ch) { return ch >= '0' && ch <= '9'; }
constexpr bool IsUpper(char32_t ch) { return ch >= 'A' && ch <= 'Z'; }
constexpr bool IsLower(char32_t ch) { return ch >= 'a' && ch <= 'z'; }
constexpr bool IsLetter(char32_t ch) { return IsLower(ch | 0x20); }
constexpr bool IsLetterOrDigit(char32_t ch) { return IsLetter(ch) || IsDigit(ch); }
// The space, and tab to carriage return.
constexpr bool IsSpace(char32_t ch) { return ch == ' ' || (ch >= '\t' && ch <= '\r'); }

// Objects, so that they can be handed to algorithms.
inline constexpr auto ToLowerAscii = []<class Char>(Char ch) {
  return IsUpper(ch) ? static_cast<Char>(ch | 0x20) : ch;
};
inline constexpr auto ToUpperAscii = []<class Char>(Char ch) {
  return IsLower(ch) ? static_cast<Char>(ch & ~0x20) : ch;
};

inline constexpr char kLowerHexDigits[] = "0123456789abcdef";
inline constexpr char kUpperHexDigits[] = "0123456789ABCDEF";

// -1 for what is no hexadecimal digit.
constexpr int HexDigitValue(char32_t ch) {
  if (IsDigit(ch)) return static_cast<int>(ch - '0');
  const char32_t lower = ch | 0x20;
  return lower >= 'a' && lower <= 'f' ? static_cast<int>(lower - 'a' + 10) : -1;
}

// These answer a view of what is left.

template <class Char, class Test>
constexpr auto TrimStart(std::basic_string_view<Char> text, Test is_padding) {
  while (!text.empty() && is_padding(text.front())) text.remove_prefix(1);
  return text;
}

template <class Char, class Test>
constexpr auto TrimEnd(std::basic_string_view<Char> text, Test is_padding) {
  while (!text.empty() && is_padding(text.back())) text.remove_suffix(1);
  return text;
}

template <class Char, class Test>
constexpr auto Trim(std::basic_string_view<Char> text, Test is_padding) {
  return TrimEnd(TrimStart(text, is_padding), is_padding);
}

}  // namespace oxu::text
