/*
 * Serves reads from a block of bytes that stays the same for the life of the stream. Read and Seek
 * share the position, which may lie beyond the end.
 */
#include "filesystem_services/packed_io/unpacked_memory_io.h"

#include <algorithm>

#include "oxu/runtime/io/move_position.h"

namespace oxu {

result_t UnpackedMemoryIO::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  // With 10 bytes and a position of 15 this is 10, so nothing is copied and the result is still
  // sOk. Unclipped, the subtraction below would wrap.
  const std::uint64_t from = std::min<std::uint64_t>(position_, content_.size());
  *read = static_cast<std::uint32_t>(std::min<std::uint64_t>(size, content_.size() - from));
  std::copy_n(content_.data() + from, *read, static_cast<std::uint8_t*>(buffer));
  position_ += *read;
  return sOk;
}

result_t UnpackedMemoryIO::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
  if (origin == kSeekCurrent || origin == kSeekEnd) {
    return MovePosition(position_, content_.size(), origin, offset, position);
  }
  // Not held to the size, as Read copes with a position beyond the end.
  position_ = origin == kSeekBegin ? static_cast<std::uint64_t>(offset) : 0;
  return position ? GetPosition(position) : sOk;
}

result_t UnpackedMemoryIO::GetPosition(std::uint64_t* position) {
  *position = position_;
  return sOk;
}

result_t UnpackedMemoryIO::GetSize(std::uint64_t* size) {
  *size = content_.size();
  return sOk;
}

}  // namespace oxu
