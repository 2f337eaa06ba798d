// A stream over a byte vector that its owner keeps.
//
// It behaves like a file: the position may lie beyond the end, where nothing can be read, and a
// write there fills the gap with zeros. The vector may also be changed between two calls. When it
// cannot grow, the answer is eOutOfMemory and nothing has been written.
#pragma once

#include <cstdint>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

class BufferIO : public Implements<IIO> {
 public:
  // Starts at the beginning of `bytes`, which must outlive the stream's use.
  result_t Init(vector_t<std::uint8_t>& bytes);

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override;
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override;
  // `position` may be null.
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override;
  result_t GetPosition(std::uint64_t* position) override;
  result_t GetSize(std::uint64_t* size) override;
  result_t SetSize(std::uint64_t size) override;
  result_t Flush() override;

 private:
  vector_t<std::uint8_t>* bytes_ = nullptr;
  std::uint64_t position_ = 0;
};

}  // namespace oxu
