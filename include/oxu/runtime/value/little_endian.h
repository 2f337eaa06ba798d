// Numbers in stored bytes, least significant byte first.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>

namespace oxu {

// The caller knows that all its bytes are inside.
template <std::unsigned_integral Number>
constexpr Number LittleEndianAt(std::span<const std::uint8_t> bytes, std::size_t offset) {
  std::uint64_t value = 0;
  for (std::size_t byte = sizeof(Number); byte-- > 0;) value = value << 8 | bytes[offset + byte];
  return static_cast<Number>(value);
}

}  // namespace oxu
