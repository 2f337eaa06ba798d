// Byte streams and positioned storage.
#pragma once

#include <cstdint>

#include <oxu/object.h>

namespace oxu {

enum SeekOrigin : std::uint32_t { kSeekBegin = 0, kSeekCurrent = 1, kSeekEnd = 2 };

struct IIO : Interface<0x0000000A> {
  // Success with a count of 0 is the end of the data.
  virtual result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) = 0;
  // May write less than asked; `written` tells how much.
  virtual result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) = 0;
  virtual result_t Seek(std::int64_t offset, std::uint32_t origin, std::uint64_t* position) = 0;
  virtual result_t GetPosition(std::uint64_t* position) = 0;
  virtual result_t GetSize(std::uint64_t* size) = 0;
  virtual result_t SetSize(std::uint64_t size) = 0;
  virtual result_t Flush() = 0;
};

// Where bytes are read to or written from; `end` is moved to just after the bytes done.
struct ByteRange {
  std::uint8_t* begin = nullptr;
  std::uint8_t* end = nullptr;
};

// Reads and writes at given positions, from several threads at once.
struct IRandomAccessIO : Interface<0xDA9951FC> {
  virtual result_t Read(std::uint64_t position, ByteRange* range) = 0;
  virtual result_t Write(std::uint64_t position, ByteRange* range) = 0;
  virtual result_t Flush() = 0;
  virtual result_t GetSize(std::uint64_t* size) = 0;
  virtual result_t SetSize(std::uint64_t size) = 0;
};

}  // namespace oxu
