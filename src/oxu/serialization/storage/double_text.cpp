#include "oxu/serialization/storage/double_text.h"

#include <charconv>
#include <iterator>
#include <string_view>

namespace oxu {

fixed_string_t<31> DoubleToText(double number) {
  char text[31];
  const auto written =
      std::to_chars(std::begin(text), std::end(text), number, std::chars_format::scientific, 16);
  fixed_string_t<31> result;
  result.append(std::string_view(text, written.ptr - text));
  return result;
}

bool ReadDouble(string_view_t text, double* number) {
  const std::size_t first = text.find_first_not_of(" \t\n\v\f\r");
  if (first == npos) return false;
  const char* at = text.data() + first;
  const char* const end = text.data() + text.size();
  if (*at == '+' && ++at != end && *at == '-') return false;
  return std::from_chars(at, end, *number).ec == std::errc();
}

}  // namespace oxu
