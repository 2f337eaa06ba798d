// Numbers and checks in the pages that drives answer.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <span>

#include <oxu/runtime/value/byte_order.h>

namespace oxu::drives {

using PageBytes = std::span<const std::uint8_t>;

constexpr bool HasValidChecksum(PageBytes page) {
  return std::accumulate(page.begin(), page.end(), 0u) % 256 == 0;
}

constexpr bool IsAllZero(PageBytes page) {
  return std::ranges::all_of(page, [](std::uint8_t byte) { return byte == 0; });
}

}  // namespace oxu::drives
