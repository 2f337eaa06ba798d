// Text whose every byte is one character.
#pragma once

#include <cstddef>

#include <oxu/runtime/text/string_view.h>

namespace oxu {

// For text::ConvertEx: the characters U+0000 to U+00FF as single bytes.
struct ByteCharConverter {
  using Char = char;
  using View = string_view_t;

  static constexpr std::size_t Decode(const char* at, const char*, char32_t* code_point) {
    *code_point = static_cast<unsigned char>(*at);
    return 1;
  }
  static constexpr std::size_t Encode(char32_t code_point, char* out) {
    *out = static_cast<char>(code_point);
    return EncodedLength(code_point);
  }
  static constexpr std::size_t EncodedLength(char32_t code_point) { return code_point < 0x100; }
};

}  // namespace oxu
