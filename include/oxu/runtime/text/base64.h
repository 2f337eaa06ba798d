// Base64 with the standard alphabet and padding (RFC 4648), without line breaks.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

#include <oxu/runtime/exception.h>

namespace oxu::text {

inline constexpr std::string_view kBase64Alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The six bits of each character; -1 for those outside the alphabet.
inline constexpr std::array<std::int8_t, 256> kBase64Values = [] {
  std::array<std::int8_t, 256> values{};
  values.fill(-1);
  for (std::int8_t value = 0; value < 64; ++value) {
    values[static_cast<std::uint8_t>(kBase64Alphabet[value])] = value;
  }
  return values;
}();

[[noreturn]] inline void ThrowBadBase64Character(SourcePosition at = SourcePosition::Here()) {
  throw bad_base64_character_exception("Invalid base64 character encountered", at);
}

constexpr std::size_t Base64Length(std::size_t bytes) { return (bytes + 2) / 3 * 4; }

// Writes Base64Length(count) characters, and answers their end.
inline char* Base64EncodeTo(const void* bytes, std::size_t count, char* out) {
  const auto* from = static_cast<const std::uint8_t*>(bytes);
  for (; count >= 3; count -= 3, from += 3) {
    const std::uint32_t group = from[0] << 16 | from[1] << 8 | from[2];
    for (int shift = 18; shift >= 0; shift -= 6) *out++ = kBase64Alphabet[group >> shift & 63];
  }
  if (count == 0) return out;
  const std::uint32_t group = from[0] << 16 | (count == 2 ? from[1] << 8 : 0);
  *out++ = kBase64Alphabet[group >> 18];
  *out++ = kBase64Alphabet[group >> 12 & 63];
  *out++ = count == 2 ? kBase64Alphabet[group >> 6 & 63] : '=';
  *out++ = '=';
  return out;
}

// Appends to any narrow string, a secure one too.
template <class String>
void Base64Encode(const void* bytes, std::size_t count, String& text) {
  const std::size_t start = text.size();
  text.resize(start + Base64Length(count));
  Base64EncodeTo(bytes, count, text.data() + start);
}

enum class Base64Padding { kRequired, kOptional };

// Appends to any vector of bytes. Raises bad_base64_character_exception, and std::logic_error for a
// text that ends inside a group or goes on after its padding.
template <class Bytes>
void Base64Decode(std::string_view text, Bytes& bytes,
                  Base64Padding padding = Base64Padding::kRequired) {
  const std::string_view digits = text.substr(0, text.find('='));
  const std::string_view pads = text.substr(digits.size());
  bytes.reserve(bytes.size() + digits.size() * 3 / 4);

  std::uint32_t bits = 0;
  int held = 0;
  for (const char digit : digits) {
    const int value = kBase64Values[static_cast<std::uint8_t>(digit)];
    if (value < 0) ThrowBadBase64Character();
    bits = bits << 6 | value;
    held += 6;
    if (held >= 8) bytes.push_back(static_cast<std::uint8_t>(bits >> (held -= 8)));
  }

  const std::size_t last_group = digits.size() % 4;
  if (!pads.empty() && last_group < 2) ThrowBadBase64Character();
  if (pads.find_first_not_of('=') != pads.npos || last_group + pads.size() > 4) {
    throw std::logic_error(
        "Base64 encoded sequence unexpectedly continues after padding characters!");
  }
  const std::size_t unfinished = text.size() % 4;
  if (unfinished == 1 || (unfinished != 0 && padding == Base64Padding::kRequired)) {
    throw std::logic_error("Base64 encoded sequence unexpectedly ended after byte " +
                           std::to_string(unfinished - 1));
  }
}

}  // namespace oxu::text
