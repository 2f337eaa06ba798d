// The arithmetic of moving a position in a stream.
#pragma once

#include <cstdint>

namespace oxu {

// Whether `position` + `offset` leaves the range of 64-bit positions.
constexpr bool OffsetOverflows(std::uint64_t position, std::int64_t offset) {
  const auto bits = static_cast<std::uint64_t>(offset);
  return offset < 0 ? position < 0 - bits : position > ~bits;
}

}  // namespace oxu
