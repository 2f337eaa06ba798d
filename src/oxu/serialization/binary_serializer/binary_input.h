// The bytes that a binary serializer reads. Nothing is read beyond the limit, which is the end of
// the record at work.
//
// Where the input ends in front of a value, the answer is eOutOfSpace; where it ends within one,
// eInvalidSize.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include <oxu/runtime/result.h>
#include <oxu/runtime/value/range.h>

#include "oxu/serialization/type_programs/byte_stream.h"

namespace oxu {

class BinaryInput {
 public:
  explicit BinaryInput(byte_range_t bytes)
      : begin_(bytes.begin()), at_(bytes.begin()), limit_(bytes.end()) {}

  std::uint64_t position() const { return static_cast<std::uint64_t>(at_ - begin_); }
  std::size_t left() const { return static_cast<std::size_t>(limit_ - at_); }
  // What is left. The reader moves on with Skip.
  byte_range_t rest() const { return {at_, limit_}; }
  // At most left().
  void Skip(std::size_t size) { at_ += size; }

  // A place in the input, as MoveTo and SetLimit take it.
  const std::uint8_t* at() const { return at_; }
  const std::uint8_t* limit() const { return limit_; }
  const std::uint8_t* begin() const { return begin_; }
  void MoveTo(const std::uint8_t* place) { at_ = place; }
  void SetLimit(const std::uint8_t* limit) { limit_ = limit; }

  // Of fixed width, low byte first.
  template <class Number>
  result_t ReadFixed(Number* number) {
    if (left() < sizeof(Number)) [[unlikely]]
      return left() == 0 ? eOutOfSpace : eInvalidSize;
    std::memcpy(number, at_, sizeof(Number));
    at_ += sizeof(Number);
    return sOk;
  }

  // A varint; eUnspecified when it is longer than one of that width can be. Bits above the width
  // are dropped.
  template <class Number>
  result_t ReadNumber(Number* number) {
    constexpr std::size_t kMostBytes = (sizeof(Number) * 8 + 6) / 7;
    if (at_ == limit_) [[unlikely]]
      return eOutOfSpace;
    std::uint64_t read = *at_ & 0x7F;
    const std::uint8_t* const first = at_;
    while (*at_++ & 0x80) {
      if (at_ - first == kMostBytes) return eUnspecified;
      if (at_ == limit_) return eInvalidSize;
      read = read << 7 | (*at_ & 0x7F);
    }
    *number = static_cast<Number>(read);
    return sOk;
  }

 private:
  const std::uint8_t* const begin_;
  const std::uint8_t* at_;
  const std::uint8_t* limit_;
};

// For the readers of described values.
class InputSource final : public ByteSource {
 public:
  explicit InputSource(BinaryInput& input) : input_(input) {}

  result_t Read(void* bytes, std::size_t size) override {
    if (size > input_.left()) return eBufferTooSmall;
    if (size != 0) std::memcpy(bytes, input_.at(), size);
    input_.Skip(size);
    return sOk;
  }

 private:
  BinaryInput& input_;
};

}  // namespace oxu
