// Reading port numbers and other counts out of text.
#pragma once

#include <concepts>
#include <cstdint>
#include <limits>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu::text {

// A number, or why there is none.
template <std::unsigned_integral Number>
struct ParsedNumber {
  Number value = 0;
  result_t result = sOk;

  constexpr explicit operator bool() const { return Succeeded(result); }
};

// Takes decimal digits only: no sign, no blanks, no prefix. Answers eSyntaxError for anything else
// and for empty text, eNumericOverflow for a number that the type does not hold.
template <std::unsigned_integral Number>
constexpr ParsedNumber<Number> ParseDecimal(string_view_t text) {
  if (text.size() == 0) return {.result = eSyntaxError};
  constexpr Number kMaximum = std::numeric_limits<Number>::max();
  Number value = 0;
  for (const char character : text) {
    if (character < '0' || character > '9') return {.result = eSyntaxError};
    const int digit = character - '0';
    if (value > kMaximum / 10 ||
        (value == kMaximum / 10 && digit > static_cast<int>(kMaximum % 10))) {
      return {.result = eNumericOverflow};
    }
    value = static_cast<Number>(value * 10 + digit);
  }
  return {.value = value};
}

}  // namespace oxu::text
