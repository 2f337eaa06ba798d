#include "filesystem_services/io_factories/cached_temporary_io.h"

#include <oxu/runtime/seek.h>

namespace oxu {

result_t CachedTemporaryIo::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  *read = 0;
  auto* const begin = static_cast<std::uint8_t*>(buffer);
  ByteRange range{begin, begin + size};
  const result_t result = cache_->ReadAt(position_, &range);
  if (Failed(result)) return result;
  *read = static_cast<std::uint32_t>(range.end - begin);
  position_ += *read;
  return result;
}

result_t CachedTemporaryIo::Write(const void* data, std::uint32_t size, std::uint32_t* written) {
  *written = 0;
  if (OffsetOverflows(position_, size)) return eInvalidArgument;
  auto* const begin = static_cast<std::uint8_t*>(const_cast<void*>(data));
  ByteRange range{begin, begin + size};
  const result_t result = cache_->WriteAt(position_, &range);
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
        if (const result_t result = cache_->GetSize(&from); Failed(result)) return result;
      }
      if (OffsetOverflows(from, offset)) return eInvalidArgument;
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
