// Numbers and checks in the pages that drives answer.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>

namespace oxu::drives {

using PageBytes = std::span<const std::uint8_t>;

template <std::unsigned_integral Number>
constexpr Number LittleEndianAt(PageBytes page, std::size_t offset) {
  std::uint64_t value = 0;
  for (std::size_t byte = sizeof(Number); byte-- > 0;) value = value << 8 | page[offset + byte];
  return static_cast<Number>(value);
}

constexpr bool HasValidChecksum(PageBytes page) {
  return std::accumulate(page.begin(), page.end(), 0u) % 256 == 0;
}

constexpr bool IsAllZero(PageBytes page) {
  return std::ranges::all_of(page, [](std::uint8_t byte) { return byte == 0; });
}

}  // namespace oxu::drives
