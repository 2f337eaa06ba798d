// Writing text and numbers into strings and trace lines, padded to a width.
//
//   oxu::string_t text;
//   oxu::StringFormatter(text).WriteFormatted(oxu::Hex(result));
//
// One set of rules serves every output; numbers never follow the host's locale.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/text/text_convert.h>

namespace oxu {

struct FormatSpec {
  std::int32_t width = 0;       // at least this many characters
  std::int32_t base = 10;       // of numbers, at most 36
  std::int32_t precision = -1;  // of text: at most this many of its characters, -1 for all
  std::int32_t alignment = 1;  // fill before the text (> 0), after its prefix (0), at the end (< 0)
  std::int32_t fill = ' ';     // no padding is written when this is not one unit of the output
  bool showbase = false;       // "0x" or "0" before numbers of base 16 or 8
};

// Numbers with a format of their own, for WriteFormatted.
struct Hex {
  constexpr explicit Hex(std::uint32_t number, std::int32_t width = 8, std::int32_t fill = '0')
      : value(number), spec{.width = width, .base = 16, .fill = fill} {}

  std::uint32_t value;
  FormatSpec spec;
};

struct Dec {
  constexpr explicit Dec(std::uint16_t number, std::int32_t width = 0, std::int32_t fill = '0')
      : value(number), spec{.width = width, .fill = fill} {}

  std::uint16_t value;
  FormatSpec spec;
};

// Writes to the end of an Output, a small value that knows
//   Char               the type of its units, char or char16_t;
//   Char* Extend(n)    adds n units to the text and answers where they go; null when they are lost.
// Each write extends the output once. All writes answer how many units they wrote, with padding.
template <class Output>
class Formatter {
 public:
  using Char = typename Output::Char;

  explicit Formatter(Output output, const FormatSpec& spec = {}) : output_(output), spec_(spec) {}

  // Narrow and wide text, converted when the output is of the other kind; the first character that
  // does not convert ends the text. The forms without a length take terminated text, or null for
  // none, and never look beyond the precision.
  std::size_t WriteText(const char* text) { return WriteText(text, TerminatedLength(text)); }
  std::size_t WriteText(const char* text, std::size_t length) {
    return WriteConverted<text::Utf8CharConverter>(text, length);
  }
  std::size_t WriteWide(const char16_t* text) { return WriteWide(text, TerminatedLength(text)); }
  std::size_t WriteWide(const char16_t* text, std::size_t length) {
    return WriteConverted<text::Utf16CharConverter>(text, length);
  }

  // A prefix replaces the one that `showbase` asks for.
  template <std::integral Number>
  std::size_t WriteUnsigned(Number value, std::int32_t base, const Char* prefix = nullptr,
                            std::size_t prefix_length = 0);

  // In the base of the format. Only decimal numbers have a sign, others show their bits.
  template <std::signed_integral Number>
  std::size_t WriteSigned(Number value);

  template <class Argument>
  std::size_t WriteFormatted(const Argument& argument) {
    return Formatter(output_, argument.spec).WriteUnsigned(argument.value, argument.spec.base);
  }

  // Precision does not apply.
  std::size_t WritePadded(const Char* text, std::size_t length, const Char* prefix = nullptr,
                          std::size_t prefix_length = 0) {
    return WritePadded(
        length, [=](Char* out) { std::copy_n(text, length, out); }, prefix, prefix_length);
  }

 private:
  using Converter = std::conditional_t<std::is_same_v<Char, char>, text::Utf8CharConverter,
                                       text::Utf16CharConverter>;

  template <class Unit>
  std::size_t TerminatedLength(const Unit* text) const;

  template <class Source>
  std::size_t WriteConverted(const typename Source::Char* text, std::size_t length);

  template <class Write>
  std::size_t WritePadded(std::size_t length, Write write, const Char* prefix,
                          std::size_t prefix_length);

  Output output_;
  FormatSpec spec_;
};

template <class String>
class StringOutput {
 public:
  using Char = std::remove_cvref_t<decltype(*std::declval<const String&>().data())>;

  StringOutput(String& text) : text_(&text) {}

  Char* Extend(std::size_t count) {
    const std::size_t size = text_->size();
    return text::detail::ResizeForWriting(*text_, size + count) + size;
  }

 private:
  String* text_;
};

using StringFormatter = Formatter<StringOutput<string_t>>;
using CompactStringFormatter = Formatter<StringOutput<compact_string_t>>;
using WideStringFormatter = Formatter<StringOutput<wstring_t>>;

namespace detail {

// The digits of a number, without a prefix.
template <class Char>
class Digits {
 public:
  constexpr Digits(std::uint64_t value, std::uint32_t base) {
    // Known divisors spare the slow division.
    if (base == 10) {
      Produce(value, std::integral_constant<std::uint64_t, 10>());
    } else if (base == 16) {
      Produce(value, std::integral_constant<std::uint64_t, 16>());
    } else {
      Produce(value, std::uint64_t{base});
    }
  }
  Digits(const Digits&) = delete;

  constexpr const Char* data() const { return first_; }
  constexpr std::size_t size() const { return std::end(buffer_) - first_; }

 private:
  template <class Base>
  constexpr void Produce(std::uint64_t value, Base base) {
    do {
      *--first_ = static_cast<Char>("0123456789abcdefghijklmnopqrstuvwxyz"[value % base]);
      value /= base;
    } while (value != 0);
  }

  Char buffer_[64];
  Char* first_ = std::end(buffer_);
};

}  // namespace detail

template <class Output>
template <std::integral Number>
std::size_t Formatter<Output>::WriteUnsigned(Number value, std::int32_t base, const Char* prefix,
                                             std::size_t prefix_length) {
  static constexpr Char kHexPrefix[] = {'0', 'x'};
  base = std::clamp(base, 2, 36);
  if (prefix_length == 0 && spec_.showbase) {
    prefix = kHexPrefix;
    prefix_length = base == 16 ? 2 : base == 8 ? 1 : 0;
  }
  const detail::Digits<Char> digits(static_cast<std::make_unsigned_t<Number>>(value), base);
  return WritePadded(digits.data(), digits.size(), prefix, prefix_length);
}

template <class Output>
template <std::signed_integral Number>
std::size_t Formatter<Output>::WriteSigned(Number value) {
  static constexpr Char kMinus = '-';
  const auto bits = static_cast<std::make_unsigned_t<Number>>(value);
  if (spec_.base != 10 || value >= 0) return WriteUnsigned(bits, spec_.base);
  return WriteUnsigned(static_cast<std::make_unsigned_t<Number>>(0 - bits), 10, &kMinus, 1);
}

template <class Output>
template <class Unit>
std::size_t Formatter<Output>::TerminatedLength(const Unit* text) const {
  if (!text) return 0;
  const auto limit = static_cast<std::size_t>(spec_.precision);  // -1 is no limit
  std::size_t length = 0;
  while (length < limit && text[length] != 0) ++length;
  return length;
}

template <class Output>
template <class Source>
std::size_t Formatter<Output>::WriteConverted(const typename Source::Char* text,
                                              std::size_t length) {
  const auto limit = static_cast<std::size_t>(spec_.precision);  // -1 is no limit
  length = std::min(length, limit);
  if constexpr (std::is_same_v<Source, Converter>) {
    return WritePadded(text, length);
  } else {
    // Both halves of a surrogate pair or none.
    if (length != 0 && length == limit && text[length - 1] >> 10 == 0xD800 >> 10) --length;
    const auto measure = text::detail::MeasureText<Source, Converter>({text, length});
    return WritePadded(
        measure.written,
        [&](Char* out) {
          text::detail::WriteText<Source, Converter>({text, measure.read}, out);
        },
        nullptr, 0);
  }
}

template <class Output>
template <class Write>
std::size_t Formatter<Output>::WritePadded(std::size_t length, Write write, const Char* prefix,
                                           std::size_t prefix_length) {
  const std::size_t content = prefix_length + length;
  std::size_t padding = 0;
  if (spec_.width > 0 && static_cast<std::size_t>(spec_.width) > content &&
      Converter::EncodedLength(spec_.fill) == 1) {
    padding = spec_.width - content;
  }
  Char* out = output_.Extend(padding + content);
  if (!out) return 0;
  const auto pad = [&] { out = std::fill_n(out, padding, static_cast<Char>(spec_.fill)); };
  if (spec_.alignment > 0) pad();
  out = std::copy_n(prefix, prefix_length, out);
  if (spec_.alignment == 0) pad();
  write(out);
  out += length;
  if (spec_.alignment < 0) pad();
  return padding + content;
}

}  // namespace oxu
