// CRC-32 (ISO 3309, the checksum of zip and Ethernet), also at compile time: ids of properties and
// metrics are the checksums of their names.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace oxu {

template <class Byte>
constexpr std::uint32_t Crc32Update(std::uint32_t checksum, const Byte* first, const Byte* last);

constexpr std::uint32_t Crc32Of(std::string_view text) {
  return ~Crc32Update(0xFFFFFFFFu, text.data(), text.data() + text.size());
}

namespace detail {

// Row 0 is the usual table of the reflected polynomial; row n advances a byte by n more zero bytes,
// so that eight bytes take one step.
inline constexpr auto kCrc32Tables = [] {
  std::array<std::array<std::uint32_t, 256>, 8> tables{};
  for (std::uint32_t byte = 0; byte < 256; ++byte) {
    std::uint32_t value = byte;
    for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xEDB88320u : 0);
    tables[0][byte] = value;
  }
  for (std::size_t row = 1; row < tables.size(); ++row) {
    for (std::size_t byte = 0; byte < 256; ++byte) {
      const std::uint32_t value = tables[row - 1][byte];
      tables[row][byte] = value >> 8 ^ tables[0][value & 0xFF];
    }
  }
  return tables;
}();

}  // namespace detail

// The bare register: data may come in pieces, and neither the initial nor the final inversion is
// applied. Start with 0xFFFFFFFF and invert the last answer to get the standard checksum.
template <class Byte>
constexpr std::uint32_t Crc32Update(std::uint32_t checksum, const Byte* first, const Byte* last) {
  static_assert(sizeof(Byte) == 1);
  const auto& tables = detail::kCrc32Tables;
  const auto byte = [&first](int index) { return static_cast<std::uint8_t>(first[index]); };
  for (; last - first >= 8; first += 8) {
    checksum ^= byte(0) | byte(1) << 8 | byte(2) << 16 | static_cast<std::uint32_t>(byte(3)) << 24;
    checksum = tables[7][checksum & 0xFF] ^ tables[6][checksum >> 8 & 0xFF] ^
               tables[5][checksum >> 16 & 0xFF] ^ tables[4][checksum >> 24] ^ tables[3][byte(4)] ^
               tables[2][byte(5)] ^ tables[1][byte(6)] ^ tables[0][byte(7)];
  }
  for (; first != last; ++first) {
    checksum = checksum >> 8 ^ tables[0][(checksum ^ byte(0)) & 0xFF];
  }
  return checksum;
}

}  // namespace oxu
