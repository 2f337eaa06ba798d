// The bytes that a binary serializer writes: in a block of the caller, in blocks of an allocator,
// or merely counted. All operations answer what became of their bytes; after a failure nothing more
// should be written.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>
#include <vector>

#include <oxu/runtime/services.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/serialization/serialization.h>

#include "oxu/serialization/type_programs/byte_stream.h"
#include "oxu/serialization/type_programs/varint.h"

namespace oxu {

class BinaryOutput final : public ByteSink {
 public:
  enum class Overflow {
    kFail,   // eBufferTooSmall
    kCount,  // goes on without storing the bytes
  };

  // `block` stays the caller's. With an allocator, which may be null, there is no overflow.
  BinaryOutput(std::uint8_t* block, std::uint32_t capacity, IAllocator* allocator,
               Overflow overflow = Overflow::kFail)
      : data_(block), capacity_(block ? capacity : 0), allocator_(allocator), overflow_(overflow) {}
  BinaryOutput(const BinaryOutput&) = delete;
  BinaryOutput& operator=(const BinaryOutput&) = delete;
  ~BinaryOutput() {
    if (is_own_) allocator_->Free(data_);
  }

  // From now on long runs that outlive the output are not copied, but referred to. Only WriteTo
  // finds them.
  void KeepReferences() { keeps_references_ = true; }

  result_t Write(const void* bytes, std::size_t size) override {
    if (!HasRoom(size)) [[unlikely]]
      return WriteGrowing(bytes, size);
    if (size != 0) std::memcpy(Advance(size), bytes, size);
    return sOk;
  }
  // `lasts`: the bytes stay where they are until the output has been taken.
  result_t WriteRun(const void* bytes, std::size_t size, bool lasts) {
    constexpr std::size_t kShortRun = 255;
    if (!keeps_references_ || !lasts || size <= kShortRun) return Write(bytes, size);
    const auto* const first = static_cast<const std::uint8_t*>(bytes);
    references_.push_back({size_, {first, first + size}});
    referred_ += size;
    return sOk;
  }
  result_t WriteNumber(std::uint64_t number) {
    return number < 0x80 ? WriteFixed(static_cast<std::uint8_t>(number)) : WriteLongNumber(number);
  }
  // Each unit as a number of its own.
  result_t WriteNumbers(wstring_view_t units);
  // Of fixed width, low byte first.
  template <class Number>
  result_t WriteFixed(Number number) {
    if (!HasRoom(sizeof(number))) [[unlikely]]
      return WriteGrowing(&number, sizeof(number));
    std::memcpy(Advance(sizeof(number)), &number, sizeof(number));
    return sOk;
  }

  // Of all that has been written, counted from the beginning.
  std::uint64_t position() const { return size_ + referred_; }

  // Room for a number that is known later.
  struct Gap {
    std::uint64_t at;
  };
  result_t WriteGap(Gap* gap) {
    gap->at = size_;
    return WriteFixed(std::uint32_t{0});
  }
  void Fill(Gap gap, std::uint32_t number) {
    if (gap.at + sizeof(number) <= capacity_) std::memcpy(data_ + gap.at, &number, sizeof(number));
  }

  // Whether there was more than the block could take.
  bool HasOverflown() const { return size_ > capacity_; }
  // Hands the block to the caller, who owns it if it is a new one.
  std::uint8_t* Take() {
    is_own_ = false;
    return data_;
  }
  result_t WriteTo(IDataStream& stream) const;

 private:
  struct Reference {
    std::uint64_t at;  // stands in front of the byte of the block with this number
    byte_range_t bytes;
  };

  bool HasRoom(std::size_t size) const { return size_ + size <= capacity_; }
  std::uint8_t* Advance(std::size_t size) { return data_ + std::exchange(size_, size_ + size); }
  result_t WriteLongNumber(std::uint64_t number);
  result_t WriteGrowing(const void* bytes, std::size_t size);

  std::uint8_t* data_;
  std::uint64_t capacity_;
  std::uint64_t size_ = 0;
  IAllocator* const allocator_;
  const Overflow overflow_;
  bool is_own_ = false;
  bool keeps_references_ = false;
  std::vector<Reference> references_;
  std::uint64_t referred_ = 0;
};

}  // namespace oxu
