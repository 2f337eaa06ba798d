// Classes of bytes in mail, the same in every locale, and reading text by them.
#pragma once

#include <algorithm>
#include <string_view>

#include <oxu/runtime/text/ascii.h>

namespace mime {

using oxu::text::IsDigit;
using oxu::text::IsSpace;
using oxu::text::Trim;
using oxu::text::TrimEnd;

constexpr bool isBlank(unsigned char c) { return c == ' ' || c == '\t'; }
constexpr bool isBreak(unsigned char c) { return c == '\r' || c == '\n'; }
constexpr bool isSpaceOrNul(unsigned char c) { return c == 0 || IsSpace(c); }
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

}  // namespace mime
