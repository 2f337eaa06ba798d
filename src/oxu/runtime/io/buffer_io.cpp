#include "oxu/runtime/io/buffer_io.h"

#include <algorithm>
#include <new>

#include "oxu/runtime/io/move_position.h"

namespace oxu {

result_t BufferIO::Init(vector_t<std::uint8_t>& bytes) {
  bytes_ = &bytes;
  position_ = 0;
  return sOk;
}

result_t BufferIO::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  const std::uint64_t left = bytes_->size() - std::min<std::uint64_t>(position_, bytes_->size());
  *read = static_cast<std::uint32_t>(std::min<std::uint64_t>(size, left));
  std::copy_n(bytes_->data() + (bytes_->size() - left), *read, static_cast<std::uint8_t*>(buffer));
  position_ += *read;
  return sOk;
}

result_t BufferIO::Write(const void* data, std::uint32_t size, std::uint32_t* written) {
  *written = 0;
  if (size == 0) return sOk;
  if (position_ > bytes_->max_size() - size) return eOutOfMemory;
  if (position_ + size > bytes_->size()) {
    const result_t result = SetSize(position_ + size);
    if (Failed(result)) return result;
  }
  std::copy_n(static_cast<const std::uint8_t*>(data), size, bytes_->data() + position_);
  position_ += size;
  *written = size;
  return sOk;
}

result_t BufferIO::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
  return MovePosition(position_, bytes_->size(), origin, offset, position);
}

result_t BufferIO::GetPosition(std::uint64_t* position) {
  *position = position_;
  return sOk;
}

result_t BufferIO::GetSize(std::uint64_t* size) {
  *size = bytes_->size();
  return sOk;
}

result_t BufferIO::SetSize(std::uint64_t size) {
  if (size > bytes_->max_size()) return eOutOfMemory;
  try {
    bytes_->resize(size);
    return sOk;
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }
}

result_t BufferIO::Flush() { return sOk; }

}  // namespace oxu
