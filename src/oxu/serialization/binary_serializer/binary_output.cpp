/*
 * Writes varints into the output's block and takes over when that block has no room left. The
 * writers test HasRoom and otherwise hand their bytes to WriteGrowing, which replaces the block by
 * a larger one, merely counts, or fails. WriteTo then sends the block to a stream and weaves in,
 * at their places, the runs that were kept as references.
 */
#include "oxu/serialization/binary_serializer/binary_output.h"

#include <algorithm>

namespace oxu {

result_t BinaryOutput::WriteLongNumber(std::uint64_t number) {
  const std::size_t size = VarintSize(number);
  if (!HasRoom(size)) [[unlikely]] {
    std::uint8_t bytes[kLongestVarint];
    WriteVarint(number, size, bytes);
    return WriteGrowing(bytes, size);
  }
  WriteVarint(number, size, Advance(size));
  return sOk;
}

result_t BinaryOutput::WriteNumbers(wstring_view_t units) {
  const char16_t* next = units.begin();
  // One byte for each unit is enough while the units stay below 0x80. The first larger unit ends
  // the quick loop, and the loop below goes on from it with a check for each number.
  if (HasRoom(units.size())) {
    std::uint8_t* out = data_ + size_;
    for (; next != units.end() && *next < 0x80; ++next) *out++ = static_cast<std::uint8_t>(*next);
    size_ += next - units.begin();
  }
  for (; next != units.end(); ++next) {
    if (const result_t result = WriteNumber(*next); Failed(result)) return result;
  }
  return sOk;
}

result_t BinaryOutput::WriteGrowing(const void* bytes, std::size_t size) {
  constexpr std::uint64_t kLargest = 0xFFFFFFFF;  // sizes are stored and answered in 32 bits
  const std::uint64_t needed = size_ + size;
  if (needed > kLargest) return eInvalidSize;
  if (!allocator_) {
    if (overflow_ == Overflow::kFail) return eBufferTooSmall;
    size_ = needed;
    return sOk;
  }
  // With 32 bytes of room and 33 needed this gives 64, with 100 needed 101. The capacity always
  // exceeds what is needed, so the Write below finds room and does not come back here.
  const std::uint64_t capacity = std::max<std::uint64_t>({2 * capacity_, 32, needed + 1});
  void* const block = is_own_ ? allocator_->Realloc(data_, capacity) : allocator_->Alloc(capacity);
  if (!block) return eOutOfMemory;
  if (!is_own_ && size_ != 0) std::memcpy(block, data_, size_);
  data_ = static_cast<std::uint8_t*>(block);
  capacity_ = capacity;
  is_own_ = true;
  return Write(bytes, size);
}

result_t BinaryOutput::WriteTo(IDataStream& stream) const {
  const auto write_up_to = [&](std::uint64_t from, std::uint64_t to) {
    return from == to ? sOk : stream.Write({data_ + from, data_ + to});
  };
  std::uint64_t at = 0;
  for (const Reference& reference : references_) {
    result_t result = write_up_to(at, reference.at);
    if (Succeeded(result)) result = stream.WriteReference(reference.bytes);
    if (Failed(result)) return result;
    at = reference.at;
  }
  return write_up_to(at, size_);
}

}  // namespace oxu
