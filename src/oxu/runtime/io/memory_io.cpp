#include "oxu/runtime/io/memory_io.h"

#include <algorithm>
#include <utility>

#include "oxu/runtime/io/move_position.h"

namespace oxu {

MemoryIO::MemoryIO(std::string text)
    : text_(std::move(text)),
      bytes_(reinterpret_cast<const std::uint8_t*>(text_.data()), text_.size()) {}

result_t MemoryIO::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  const auto rest = bytes_.subspan(std::min<std::uint64_t>(position_, bytes_.size()));
  *read = static_cast<std::uint32_t>(std::min<std::uint64_t>(size, rest.size()));
  std::copy_n(rest.data(), *read, static_cast<std::uint8_t*>(buffer));
  position_ += *read;
  return sOk;
}

result_t MemoryIO::Write(const void*, std::uint32_t, std::uint32_t* written) {
  *written = 0;
  return eAccessDenied;
}

result_t MemoryIO::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
  return MovePosition(position_, bytes_.size(), origin, offset, position);
}

result_t MemoryIO::GetPosition(std::uint64_t* position) {
  *position = position_;
  return sOk;
}

result_t MemoryIO::GetSize(std::uint64_t* size) {
  *size = bytes_.size();
  return sOk;
}

}  // namespace oxu
