// Reads one stream out of a rope.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

#include <oxu/remoting/rope.h>

#include "oxu/remoting/streams/call_stream.h"

namespace oxu::remoting {

static_assert(std::endian::native == std::endian::little, "numbers are sent as they lie in memory");

template <class T>
byte_range_t BytesOf(const T& value) {
  const auto* const first = reinterpret_cast<const std::uint8_t*>(&value);
  return {first, first + sizeof(value)};
}

class StreamReader final : public CallStream {
 public:
  // What the rope points at must outlive the reader.
  result_t Assign(const Rope& rope, std::uint32_t stream);

  const Rope& rope() const { return rope_; }
  std::uint64_t remaining() const { return size_ - position_; }
  // Whether the rope outlives what is read from it, as ReadReference needs it.
  void set_may_reference(bool may) { may_reference_ = may; }

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override;
  result_t Read(ByteRange* range) override;
  result_t ReadReference(std::uint64_t size, byte_range_t* bytes) override;
  result_t GetChunk(std::uint64_t size, byte_range_t* bytes) override;

  // eNotFound when the stream ends within the number.
  template <class Number>
  result_t ReadNumber(Number* number) {
    return Copy(number, sizeof(Number)) == sizeof(Number) ? sOk : eNotFound;
  }
  result_t ReadRest(vector_t<std::uint8_t>* bytes);

  // Copies what remains into a block of the packet, unless it lies in one piece already.
  result_t Join(Packet& packet);

  // Shortens the stream; eInvalidArgument for more than remains.
  result_t DropTail(std::uint64_t size);
  // Reads and drops the last four bytes; eInvalidSize when fewer remain.
  result_t TakeTrailer(std::uint32_t* word);

 private:
  void MoveTo(std::uint64_t target) override;
  byte_range_t Peek(std::uint64_t size) const;
  byte_range_t Take(std::uint64_t size);
  std::size_t Copy(void* buffer, std::size_t size);

  Rope rope_;
  std::vector<byte_range_t> segments_;
  // The position lies within this segment, never at its end; behind the last when nothing remains.
  std::size_t index_ = 0;
  std::size_t offset_ = 0;
  bool may_reference_ = false;
};

result_t ReadStreamToVector(const Rope& rope, std::uint32_t stream, vector_t<std::uint8_t>& bytes);

}  // namespace oxu::remoting
