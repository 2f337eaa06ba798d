// 16-byte identifiers: 6B29FC40-CA47-1067-B31D-00DD010662DA.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {

// The bytes are in the order of the text. Systems that keep the first three fields as little-endian
// numbers must turn those round.
struct guid_t {
  std::array<std::uint8_t, 16> bytes{};

  bool operator==(const guid_t&) const = default;
};

constexpr std::array<std::uint8_t, 16> GuidToBigEndianBytes(const guid_t& guid) {
  return guid.bytes;
}

// 36 upper-case characters, without braces.
constexpr fixed_string_t<36> FormatGuid(const guid_t& guid) {
  fixed_string_t<36> text;
  const std::array<std::uint8_t, 16> bytes = GuidToBigEndianBytes(guid);
  for (std::size_t index = 0; index < bytes.size(); ++index) {
    if (index == 4 || index == 6 || index == 8 || index == 10) text.append('-');
    text.append(oxu::text::kUpperHexDigits[bytes[index] >> 4]);
    text.append(oxu::text::kUpperHexDigits[bytes[index] & 0xF]);
  }
  return text;
}

// Streams show it in braces.
template <TextStream Stream>
Stream& operator<<(Stream& stream, const guid_t& guid) {
  stream << std::string_view("{") << std::string_view(FormatGuid(guid)) << std::string_view("}");
  return stream;
}

}  // namespace oxu
