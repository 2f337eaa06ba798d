// Unsigned numbers as serializers store them: seven bits in each byte, the most significant first,
// with the highest bit set in all bytes but the last. 300 is 82 2C.
//
// Type programs have their numbers the other way round: see MetaInfoReader.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

namespace oxu {

inline constexpr std::size_t kLongestVarint = 10;

constexpr std::size_t VarintSize(std::uint64_t number) {
  return (static_cast<std::size_t>(std::bit_width(number | 1)) + 6) / 7;
}

// `size` is VarintSize(number).
constexpr void WriteVarint(std::uint64_t number, std::size_t size, std::uint8_t* out) {
  out[--size] = number & 0x7F;
  while (size != 0) {
    number >>= 7;
    out[--size] = static_cast<std::uint8_t>(number | 0x80);
  }
}

}  // namespace oxu
