// Conversion between UTF-8 (narrow text) and UTF-16 (wide text).
//
// Strict conversions refuse what is not valid text, and answer a result code or raise. The lossy
// ones never fail: what cannot be decoded becomes U+FFFD. A surrogate without its partner is
// written to UTF-8 as the three bytes of its own value and read back from them, so that every wide
// text that another system keeps (a file name, for one) survives the way there and back.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <new>
#include <optional>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <typeinfo>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu::text {

// A converter knows the characters of one encoding:
//   Decode         reads one code point and answers how many units it took, 0 for invalid input;
//   Encode         writes one code point and answers how many units it wrote;
//   EncodedLength  how many units Encode writes, 0 for a code point that the encoding lacks.

struct Utf8CharConverter {
  using Char = char;
  using View = string_view_t;

  static constexpr std::size_t Decode(const char* at, const char* end, char32_t* code_point);
  static constexpr std::size_t Encode(char32_t code_point, char* out);
  static constexpr std::size_t EncodedLength(char32_t code_point) {
    return code_point < 0x80       ? 1
           : code_point < 0x800    ? 2
           : code_point < 0x10000  ? 3
           : code_point < 0x110000 ? 4
                                   : 0;
  }
};

struct Utf16CharConverter {
  using Char = char16_t;
  using View = wstring_view_t;

  // Takes a surrogate without its partner as a code point of its own.
  static constexpr std::size_t Decode(const char16_t* at, const char16_t* end,
                                      char32_t* code_point);
  static constexpr std::size_t Encode(char32_t code_point, char16_t* out);
  static constexpr std::size_t EncodedLength(char32_t code_point) {
    return code_point < 0x10000 ? 1 : code_point < 0x110000 ? 2 : 0;
  }
};

// Text that comes from or goes to the C library is UTF-8 too, whatever locale the host has set.
using LocaleCharConverter = Utf8CharConverter;

// Replaces `out`, or what it holds from `position` on, by the converted text. Answers
// eInvalidArgument for text that is invalid or that the destination cannot hold, with `out` as it
// was, and eOutOfMemory. `out` may be any string of the framework or the standard library.
//
//   result_t result = ConvertEx<Utf8CharConverter, Utf16CharConverter>(narrow, wide);
template <class Source, class Destination, class String>
result_t ConvertEx(typename Source::View text, String& out);
template <class Source, class Destination, class String>
result_t ConvertEx(typename Source::View text, String& out, std::size_t position);

// Converts into at most `room` units at `out`; `written` tells how many, whatever the answer:
// eOutOfMemory when the room ends first, eInvalidArgument at invalid text. A code point that the
// destination lacks becomes "?".
template <class Source, class Destination>
result_t ConvertInto(typename Source::View text, typename Destination::Char* out, std::size_t room,
                     std::size_t* written);

// These raise std::bad_cast for invalid text.
inline wstring_t ToWide(string_view_t text);
inline string_t ToUtf8(wstring_view_t text);

// These never refuse a text.
inline wstring_t ToWideLossy(string_view_t text);
inline string_t ToUtf8Lossy(wstring_view_t text);

// The unit that a single byte stands for: only ASCII has one.
constexpr std::optional<char16_t> WidenChar(char narrow) {
  if (static_cast<unsigned char>(narrow) >= 0x80) return std::nullopt;
  return static_cast<char16_t>(narrow);
}

// Answers false, and leaves the text as it was, for a byte that WidenChar refuses.
inline bool AppendWidenedChar(wstring_t& text, char narrow) {
  const std::optional<char16_t> unit = WidenChar(narrow);
  if (unit) text.append(&*unit, 1);
  return unit.has_value();
}

namespace detail {

// One step through UTF-8. An invalid sequence is as long as its part that could have begun a valid
// one, so it never takes a following good character with it.
struct Utf8Step {
  char32_t code_point;
  std::size_t length;
  bool valid;
};

constexpr Utf8Step DecodeUtf8(const char* at, const char* end) {
  const auto lead = static_cast<unsigned char>(*at);
  if (lead < 0x80) return {lead, 1, true};
  const std::size_t length = lead < 0xC2   ? 0
                             : lead < 0xE0 ? 2
                             : lead < 0xF0 ? 3
                             : lead < 0xF5 ? 4
                                           : 0;
  if (length == 0) return {0xFFFD, 1, false};

  // The second byte's range excludes overlong forms and values above 0x10FFFF.
  unsigned lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  unsigned highest = lead == 0xF4 ? 0x8F : 0xBF;
  char32_t code_point = lead & (0x7F >> length);
  for (std::size_t index = 1; index < length; ++index) {
    if (at + index == end) return {0xFFFD, index, false};
    const auto byte = static_cast<unsigned char>(at[index]);
    if (byte < lowest || byte > highest) return {0xFFFD, index, false};
    code_point = code_point << 6 | (byte & 0x3F);
    lowest = 0x80;
    highest = 0xBF;
  }
  return {code_point, length, true};
}

constexpr bool IsSurrogate(char32_t code_point) { return code_point >> 11 == 0xD800 >> 11; }

// What the lossy conversions make of the text at `at`. Surrogates that UTF-8 carries are kept.
constexpr std::size_t DecodeLossy(const char* at, const char* end, char32_t* code_point) {
  const Utf8Step step = DecodeUtf8(at, end);
  *code_point = step.code_point;
  return step.length;
}

constexpr std::size_t DecodeLossy(const char16_t* at, const char16_t* end, char32_t* code_point) {
  const std::size_t length = Utf16CharConverter::Decode(at, end, code_point);
  if (IsSurrogate(*code_point)) *code_point = 0xFFFD;
  return length;
}

// The beginning of the text that is plain ASCII, in whole blocks, which the compiler tests at once.
template <class Char>
constexpr std::size_t AsciiBlocks(const Char* at, const Char* end) {
  constexpr std::ptrdiff_t kBlock = 16;
  const Char* const begin = at;
  for (; end - at >= kBlock; at += kBlock) {
    std::make_unsigned_t<Char> bits = 0;
    for (std::ptrdiff_t index = 0; index < kBlock; ++index) bits |= at[index];
    if (bits >= 0x80) break;
  }
  return at - begin;
}

// How much of a text converts, and how many units it takes then.
struct Measure {
  std::size_t read = 0;
  std::size_t written = 0;
};

// Stops before the first character that does not convert.
template <class Source, class Destination>
constexpr Measure MeasureText(typename Source::View text) {
  const auto* const begin = text.data();
  const auto* const end = begin + text.size();
  const auto* at = begin;
  Measure measure;
  while (at != end) {
    const std::size_t plain = AsciiBlocks(at, end);
    at += plain;
    measure.written += plain;
    // A character at a time up to the next chance for a block.
    for (int steps = 0; steps < 16 && at != end; ++steps) {
      char32_t code_point = 0;
      const std::size_t length = Source::Decode(at, end, &code_point);
      const std::size_t units = Destination::EncodedLength(code_point);
      if (length == 0 || units == 0) {
        measure.read = at - begin;
        return measure;
      }
      at += length;
      measure.written += units;
    }
  }
  measure.read = text.size();
  return measure;
}

// Converts text that MeasureText has accepted whole.
template <class Source, class Destination>
constexpr void WriteText(typename Source::View text, typename Destination::Char* out) {
  const auto* at = text.data();
  const auto* const end = at + text.size();
  while (at != end) {
    const std::size_t plain = AsciiBlocks(at, end);
    out = std::copy_n(at, plain, out);
    at += plain;
    for (int steps = 0; steps < 16 && at != end; ++steps) {
      char32_t code_point = 0;
      at += Source::Decode(at, end, &code_point);
      out += Destination::Encode(code_point, out);
    }
  }
}

// Gives a string a new size and answers its text, whose new part is the caller's to write.
template <class String>
auto* ResizeForWriting(String& text, std::size_t size) {
  if constexpr (requires { text.resize_uninitialized(size); }) {
    text.resize_uninitialized(size);
  } else {
    text.resize(size);
  }
  return text.data();
}

// `make_room` answers where as many units as it is told may be written.
template <class Source, class Destination, class MakeRoom>
result_t Convert(typename Source::View text, MakeRoom make_room) {
  try {
    if constexpr (std::is_same_v<Source, Destination>) {
      std::copy_n(text.data(), text.size(), make_room(text.size()));
    } else {
      const Measure measure = MeasureText<Source, Destination>(text);
      if (measure.read != text.size()) return eInvalidArgument;
      WriteText<Source, Destination>(text, make_room(measure.written));
    }
    return sOk;
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  } catch (const std::length_error&) {
    return eOutOfMemory;
  }
}

}  // namespace detail

constexpr std::size_t Utf8CharConverter::Decode(const char* at, const char* end,
                                                char32_t* code_point) {
  const detail::Utf8Step step = detail::DecodeUtf8(at, end);
  *code_point = step.code_point;
  return step.valid ? step.length : 0;
}

constexpr std::size_t Utf8CharConverter::Encode(char32_t code_point, char* out) {
  const std::size_t length = EncodedLength(code_point);
  if (length == 1) {
    out[0] = static_cast<char>(code_point);
  } else if (length > 1) {
    for (std::size_t index = length - 1; index > 0; --index, code_point >>= 6) {
      out[index] = static_cast<char>(0x80 | (code_point & 0x3F));
    }
    out[0] = static_cast<char>((0xF00 >> length & 0xFF) | code_point);
  }
  return length;
}

constexpr std::size_t Utf16CharConverter::Decode(const char16_t* at, const char16_t* end,
                                                 char32_t* code_point) {
  const char16_t unit = *at;
  if (unit >> 10 == 0xD800 >> 10 && end - at > 1 && at[1] >> 10 == 0xDC00 >> 10) {
    *code_point = 0x10000 + ((unit & 0x3FFu) << 10 | (at[1] & 0x3FFu));
    return 2;
  }
  *code_point = unit;
  return 1;
}

constexpr std::size_t Utf16CharConverter::Encode(char32_t code_point, char16_t* out) {
  const std::size_t length = EncodedLength(code_point);
  if (length == 1) {
    out[0] = static_cast<char16_t>(code_point);
  } else if (length == 2) {
    out[0] = static_cast<char16_t>(0xD7C0 + (code_point >> 10));
    out[1] = static_cast<char16_t>(0xDC00 + (code_point & 0x3FF));
  }
  return length;
}

template <class Source, class Destination, class String>
result_t ConvertEx(typename Source::View text, String& out) {
  return detail::Convert<Source, Destination>(
      text, [&](std::size_t count) { return detail::ResizeForWriting(out, count); });
}

template <class Source, class Destination, class String>
result_t ConvertEx(typename Source::View text, String& out, std::size_t position) {
  return detail::Convert<Source, Destination>(text, [&](std::size_t count) {
    out.resize(position + count);
    return out.data() + position;
  });
}

template <class Source, class Destination>
result_t ConvertInto(typename Source::View text, typename Destination::Char* out, std::size_t room,
                     std::size_t* written) {
  const auto* at = text.data();
  const auto* const end = at + text.size();
  *written = 0;
  while (at != end) {
    char32_t code_point = 0;
    const std::size_t length = Source::Decode(at, end, &code_point);
    if (length == 0) return eInvalidArgument;
    if (Destination::EncodedLength(code_point) == 0) code_point = '?';
    if (Destination::EncodedLength(code_point) > room - *written) return eOutOfMemory;
    *written += Destination::Encode(code_point, out + *written);
    at += length;
  }
  return sOk;
}

namespace detail {

template <class Source, class Destination, class String>
String Converted(typename Source::View text) {
  String result;
  const result_t code = ConvertEx<Source, Destination>(text, result);
  if (code == eOutOfMemory) throw std::bad_alloc();
  if (Failed(code)) throw std::bad_cast();
  return result;
}

}  // namespace detail

inline wstring_t ToWide(string_view_t text) {
  return detail::Converted<Utf8CharConverter, Utf16CharConverter, wstring_t>(text);
}

inline string_t ToUtf8(wstring_view_t text) {
  return detail::Converted<Utf16CharConverter, Utf8CharConverter, string_t>(text);
}

// Walks a text of one encoding and yields the units of the other, by the rules of the lossy
// conversions.
template <class Source, class Destination>
class ConvertingIterator {
 public:
  using iterator_concept = std::forward_iterator_tag;
  using iterator_category = std::input_iterator_tag;
  using value_type = typename Destination::Char;
  using difference_type = std::ptrdiff_t;
  using pointer = void;
  using reference = value_type;

  constexpr ConvertingIterator() = default;
  constexpr ConvertingIterator(const typename Source::Char* at, const typename Source::Char* end)
      : at_(at), end_(end) {
    Load();
  }

  constexpr value_type operator*() const { return units_[index_]; }

  constexpr ConvertingIterator& operator++() {
    if (++index_ == count_) {
      at_ += length_;
      Load();
    }
    return *this;
  }
  constexpr ConvertingIterator operator++(int) {
    ConvertingIterator before = *this;
    ++*this;
    return before;
  }

  constexpr bool operator==(const ConvertingIterator& other) const {
    return at_ == other.at_ && index_ == other.index_;
  }

 private:
  constexpr void Load() {
    index_ = 0;
    if (at_ == end_) return;
    char32_t code_point = 0;
    length_ = static_cast<std::uint8_t>(detail::DecodeLossy(at_, end_, &code_point));
    count_ = static_cast<std::uint8_t>(Destination::Encode(code_point, units_));
  }

  const typename Source::Char* at_ = nullptr;
  const typename Source::Char* end_ = nullptr;
  value_type units_[4] = {};
  std::uint8_t index_ = 0;
  std::uint8_t count_ = 0;   // units of the current character
  std::uint8_t length_ = 0;  // what it takes of the source
};

using Utf8ToUtf16Iterator = ConvertingIterator<Utf8CharConverter, Utf16CharConverter>;
using Utf16ToUtf8Iterator = ConvertingIterator<Utf16CharConverter, Utf8CharConverter>;

namespace detail {

template <class Iterator, class String, class View>
String ConvertedLossy(View text) {
  const auto* const end = text.data() + text.size();
  const Iterator first(text.data(), end);
  const Iterator last(end, end);
  String result;
  auto* const out = ResizeForWriting(result, std::distance(first, last));
  std::copy(first, last, out);
  return result;
}

}  // namespace detail

inline wstring_t ToWideLossy(string_view_t text) {
  return detail::ConvertedLossy<Utf8ToUtf16Iterator, wstring_t>(text);
}

inline string_t ToUtf8Lossy(wstring_view_t text) {
  return detail::ConvertedLossy<Utf16ToUtf8Iterator, string_t>(text);
}

}  // namespace oxu::text
