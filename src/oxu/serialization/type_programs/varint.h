// Unsigned numbers as serializers store them: seven bits in each byte, the most significant first,
// with the highest bit set in all bytes but the last. 300 is 82 2C.
//
// Type programs have their numbers the other way round: see MetaInfoReader.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace oxu {

inline constexpr std::size_t kLongestVarint = 10;

constexpr std::size_t VarintSize(std::uint64_t number) {
  return (static_cast<std::size_t>(std::bit_width(number | 1)) + 6) / 7;
}

// The low 56 bits of a number, seven in each byte.
constexpr std::uint64_t SpreadOverBytes(std::uint64_t bits) {
  bits = (bits & 0x000000000FFFFFFF) | (bits & 0x00FFFFFFF0000000) << 4;
  bits = (bits & 0x00003FFF00003FFF) | (bits & 0x0FFFC0000FFFC000) << 2;
  return (bits & 0x007F007F007F007F) | (bits & 0x3F803F803F803F80) << 1;
}

// `size` is VarintSize(number).
inline void WriteVarint(std::uint64_t number, std::size_t size, std::uint8_t* out) {
  if (size >= 8) {  // as times and doubles are
    const std::uint64_t last = __builtin_bswap64(SpreadOverBytes(number) | 0x8080808080808000);
    std::memcpy(out + (size -= 8), &last, 8);
    number >>= 56;
  } else {
    out[--size] = number & 0x7F;
    number >>= 7;
  }
  for (; size != 0; number >>= 7) out[--size] = static_cast<std::uint8_t>(number | 0x80);
}

}  // namespace oxu
