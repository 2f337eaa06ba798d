// A stream that can only be read, over bytes or text in memory.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>

namespace oxu {

class MemoryIO : public Implements<IIO> {
 public:
  // The bytes must outlive the stream's use.
  explicit MemoryIO(std::span<const std::uint8_t> bytes) : bytes_(bytes) {}
  // The stream keeps the text.
  explicit MemoryIO(std::string text);

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override;
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override;
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override;
  result_t GetPosition(std::uint64_t* position) override;
  result_t GetSize(std::uint64_t* size) override;
  result_t SetSize(std::uint64_t) override { return eAccessDenied; }
  result_t Flush() override { return sOk; }

 private:
  const std::string text_;
  const std::span<const std::uint8_t> bytes_;
  std::uint64_t position_ = 0;
};

}  // namespace oxu
