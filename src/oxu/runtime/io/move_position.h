// IIO::Seek for streams that keep their position themselves.
#pragma once

#include <cstdint>

#include <oxu/runtime/io.h>
#include <oxu/runtime/seek.h>

namespace oxu {

// The position may come to lie beyond the end; eInvalidArgument before the beginning. `out` may be
// null.
inline result_t MovePosition(std::uint64_t& position, std::uint64_t size, SeekOrigin origin,
                             std::int64_t offset, std::uint64_t* out) {
  if (origin > kSeekEnd) return eInvalidArgument;
  const std::uint64_t from = origin == kSeekBegin ? 0 : origin == kSeekCurrent ? position : size;
  if (OffsetOverflows(from, offset)) return eInvalidArgument;
  position = from + static_cast<std::uint64_t>(offset);
  if (out) *out = position;
  return sOk;
}

}  // namespace oxu
