// The stream in which unpacked bytes are handed out.
#pragma once

#include <cstdint>
#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

class UnpackedMemoryIO : public ImplementsNulling<IIO> {
 public:
  explicit UnpackedMemoryIO(vector_t<std::uint8_t> content) : content_(std::move(content)) {}

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override;
  result_t Write(const void*, std::uint32_t, std::uint32_t*) override { return eNotSupported; }
  // An origin that there isn't leads to the beginning.
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override;
  result_t GetPosition(std::uint64_t* position) override;
  result_t GetSize(std::uint64_t* size) override;
  result_t SetSize(std::uint64_t) override { return eNotSupported; }
  result_t Flush() override { return sOk; }

 private:
  const vector_t<std::uint8_t> content_;
  std::uint64_t position_ = 0;
};

}  // namespace oxu
