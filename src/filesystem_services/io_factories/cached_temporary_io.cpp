/*
 * Moves the data of a temporary stream through the cache and falls back on the file when the cache
 * runs out of memory because the folder is full. Read and Write are ReadAt and WriteAt at
 * position_, which they advance after a success. Those two report how far they got by moving
 * range->end.
 */
#include "filesystem_services/io_factories/cached_temporary_io.h"

#include <algorithm>

#include <oxu/runtime/seek.h>

namespace oxu {

// In a full folder the cache can't put anything aside, and so has no memory for a sector that it
// doesn't hold. That one is in the file.
result_t CachedTemporaryIo::ReadAt(std::uint64_t position, ByteRange* range) {
  std::uint8_t* const end = range->end;
  result_t result = cache_->ReadAt(position, range);
  while (result == eOutOfMemory && file_->is_folder_full()) {
    const std::uint64_t at = position + static_cast<std::uint64_t>(range->end - range->begin);
    std::uint64_t size;
    if (Failed(cache_->GetSize(&size)) || at >= size) break;
    const std::uint64_t left = std::min<std::uint64_t>(size - at, end - range->end);
    // Goes no further than the end of the sector, the data or the request. At 70000 the sector has
    // 65536 - 4464 = 61072 bytes left.
    std::uint8_t* const sector_end =
        range->end + std::min(left, kTemporaryIoSector - at % kTemporaryIoSector);
    ByteRange part{range->end, sector_end};
    result = file_->ReadAt(at, &part);
    if (Failed(result)) break;
    // The file may be shorter than the size known to the cache, and the caller's buffer would show
    // through.
    std::fill(part.end, sector_end, 0);  // as the cache does

    ByteRange rest{sector_end, end};
    // The cache is tried again after each sector, as it may hold the next ones. Their data may not
    // have reached the file yet.
    result = cache_->ReadAt(at + static_cast<std::uint64_t>(sector_end - range->end), &rest);
    range->end = rest.end;
  }
  return result;
}

result_t CachedTemporaryIo::WriteAt(std::uint64_t position, ByteRange* range) {
  const result_t result = cache_->WriteAt(position, range);
  // The lack of memory is a consequence here; the caller learns of the full folder instead.
  return result == eOutOfMemory && file_->is_folder_full() ? eOutOfSpace : result;
}

result_t CachedTemporaryIo::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  *read = 0;
  auto* const begin = static_cast<std::uint8_t*>(buffer);
  ByteRange range{begin, begin + size};
  const result_t result = ReadAt(position_, &range);
  if (Failed(result)) return result;
  *read = static_cast<std::uint32_t>(range.end - begin);
  position_ += *read;
  return result;
}

result_t CachedTemporaryIo::Write(const void* data, std::uint32_t size, std::uint32_t* written) {
  *written = 0;
  // Checked before anything is written, so that position_ can't wrap afterwards.
  if (OffsetOverflows(position_, size)) return eInvalidArgument;
  auto* const begin = static_cast<std::uint8_t*>(const_cast<void*>(data));
  ByteRange range{begin, begin + size};
  const result_t result = WriteAt(position_, &range);
  if (Failed(result)) return result;
  *written = static_cast<std::uint32_t>(range.end - begin);
  position_ += *written;
  return result;
}

result_t CachedTemporaryIo::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
  std::uint64_t reached = 0;
  switch (origin) {
    case kSeekBegin:
      reached = static_cast<std::uint64_t>(offset);
      break;
    case kSeekCurrent:
    case kSeekEnd: {
      std::uint64_t from = position_;
      if (origin == kSeekEnd) {
        // The size comes from the cache, since the file may lag behind it.
        if (const result_t result = cache_->GetSize(&from); Failed(result)) return result;
      }
      if (OffsetOverflows(from, offset)) return eInvalidArgument;
      // A negative offset works by wrapping: 10 plus the unsigned form of -4 is 6. A position
      // beyond the end is allowed.
      reached = from + static_cast<std::uint64_t>(offset);
      break;
    }
  }
  position_ = reached;
  if (position) *position = reached;
  return sOk;
}

result_t CachedTemporaryIo::GetPosition(std::uint64_t* position) {
  *position = position_;
  return sOk;
}

}  // namespace oxu
