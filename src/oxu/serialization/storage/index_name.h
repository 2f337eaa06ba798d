// The names that list elements have in storages: their index, with at least four digits.
#pragma once

#include <algorithm>
#include <charconv>
#include <cstddef>
#include <iterator>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {

inline fixed_string_t<23> IndexName(std::size_t index) {
  char digits[20];
  const char* const end = std::to_chars(digits, std::end(digits), index).ptr;
  fixed_string_t<23> name;
  for (std::ptrdiff_t length = end - digits; length < 4; ++length) name.append('0');
  name.append(std::string_view(digits, end - digits));
  return name;
}

// With any number of digits.
inline bool IsIndexName(string_view_t name) {
  return !name.empty() && std::all_of(name.begin(), name.end(), text::IsDigit);
}

}  // namespace oxu
