// The texts that type programs know, whatever their characters: stored, they are all UTF-8.
#pragma once

#include <cstddef>
#include <type_traits>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/text/text_convert.h>

namespace oxu {

// Has the same form as the UTF-8 and UTF-16 converters, so that ConvertEx can take it as either
// side.
struct Utf32CharConverter {
  using Char = char32_t;
  using View = basic_string_view_t<char32_t>;

  // One unit is one code point, so the end is not looked at: there must be at least one unit.
  static constexpr std::size_t Decode(const char32_t* at, const char32_t*, char32_t* code_point) {
    *code_point = *at;
    return 1;
  }
  static constexpr std::size_t Encode(char32_t code_point, char32_t* out) {
    *out = code_point;
    return 1;
  }
  static constexpr std::size_t EncodedLength(char32_t) { return 1; }
};

// Every type but char and char16_t falls through to UTF-32.
template <class Char>
using ConverterOf =
    std::conditional_t<std::is_same_v<Char, char>, text::Utf8CharConverter,
                       std::conditional_t<std::is_same_v<Char, char16_t>, text::Utf16CharConverter,
                                          Utf32CharConverter>>;

template <class T>
concept IsText = HoldsText<T, char> || HoldsText<T, char16_t> || HoldsText<T, char32_t>;

// eInvalidArgument for text that is none.
template <IsText From, class Char>
result_t ConvertText(const From& text, basic_string_t<Char>& out) {
  using Source = ConverterOf<typename From::value_type>;
  // The source's own character type picks the decoder, and that of `out` the encoder: a UTF-16 "é"
  // of one unit becomes two bytes of UTF-8.
  return text::ConvertEx<Source, ConverterOf<Char>>(typename Source::View(text), out);
}

}  // namespace oxu
