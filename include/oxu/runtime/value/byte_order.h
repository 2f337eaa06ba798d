// Numbers in stored and sent bytes, with the least or the most significant byte first.
//
// Bytes are any view of characters or 8-bit numbers. Nothing is checked here: the caller knows that
// what it asks for is inside, and a number that it reads has eight bytes at most.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace oxu {

// The number that all of `bytes` make.
template <std::unsigned_integral Number = std::uint32_t, class Bytes>
constexpr Number FromLittleEndian(const Bytes& bytes) {
  std::uint64_t value = 0;
  for (std::size_t at = bytes.size(); at-- > 0;) {
    value = value << 8 | static_cast<std::uint8_t>(bytes[at]);
  }
  return static_cast<Number>(value);
}

template <std::unsigned_integral Number = std::uint32_t, class Bytes>
constexpr Number FromBigEndian(const Bytes& bytes) {
  std::uint64_t value = 0;
  for (const auto byte : bytes) value = value << 8 | static_cast<std::uint8_t>(byte);
  return static_cast<Number>(value);
}

template <std::unsigned_integral Number>
constexpr Number LittleEndianAt(std::span<const std::uint8_t> bytes, std::size_t offset) {
  return FromLittleEndian<Number>(bytes.subspan(offset).first<sizeof(Number)>());
}

template <std::unsigned_integral Number>
constexpr Number BigEndianAt(std::span<const std::uint8_t> bytes, std::size_t offset) {
  return FromBigEndian<Number>(bytes.subspan(offset).first<sizeof(Number)>());
}

// The `size` lowest bytes of a number; those beyond its eighth are zeros.
inline std::string ToLittleEndian(std::uint64_t number, int size = 4) {
  std::string bytes;
  for (; size > 0; --size, number >>= 8) bytes += static_cast<char>(number);
  return bytes;
}

inline std::string ToBigEndian(std::uint64_t number, int size = 4) {
  const std::string bytes = ToLittleEndian(number, size);
  return {bytes.rbegin(), bytes.rend()};
}

}  // namespace oxu
