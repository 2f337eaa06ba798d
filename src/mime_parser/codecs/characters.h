// Classes of bytes in mail, the same in every locale, and reading text by them.
#pragma once

#include <algorithm>
#include <string_view>

namespace mime {

constexpr bool isBlank(unsigned char c) { return c == ' ' || c == '\t'; }
constexpr bool isBreak(unsigned char c) { return c == '\r' || c == '\n'; }
constexpr bool isSpace(unsigned char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool isSpaceOrNul(unsigned char c) { return c == 0 || isSpace(c); }
constexpr bool isDigit(unsigned char c) { return c >= '0' && c <= '9'; }
constexpr bool isControl(unsigned char c) { return c < ' ' || c == 0x7F; }
// Printable, and no space.
constexpr bool isVisible(unsigned char c) { return c > ' ' && c < 0x7F; }

// What lines end in that are written after the example of `lineBreak`. That may have any number of
// CRs before its LF, which is not to be repeated for each part and parameter.
constexpr std::string_view lineBreakStyle(std::string_view lineBreak) {
  return lineBreak.size() <= 3 ? lineBreak : "\r\n";
}

// The `take` functions remove what they find from the front of `text`.

template <class Test>
constexpr std::string_view takeWhile(std::string_view& text, Test test) {
  const std::string_view run(text.begin(), std::find_if_not(text.begin(), text.end(), test));
  text.remove_prefix(run.size());
  return run;
}

constexpr bool take(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

template <class Test>
constexpr bool consistsOf(std::string_view text, Test test) {
  return std::all_of(text.begin(), text.end(), test);
}

template <class Test>
constexpr std::string_view trimEnd(std::string_view text, Test test) {
  while (!text.empty() && test(text.back())) text.remove_suffix(1);
  return text;
}

template <class Test>
constexpr std::string_view trim(std::string_view text, Test test) {
  takeWhile(text, test);
  return trimEnd(text, test);
}

}  // namespace mime
