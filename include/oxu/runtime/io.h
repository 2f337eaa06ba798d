// Byte streams and positioned storage.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>

namespace oxu {

enum SeekOrigin : std::uint32_t { kSeekBegin = 0, kSeekCurrent = 1, kSeekEnd = 2 };

struct IIO : Interface<0x0000000A> {
  // Reads at the position and moves it. Success with a count of 0 is the end of the data; any other
  // count may be less than asked.
  virtual result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) = 0;
  // May write less than asked; `written` tells how much.
  virtual result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) = 0;
  // `position`, which may be null, receives the new position.
  virtual result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) = 0;
  virtual result_t GetPosition(std::uint64_t* position) = 0;
  virtual result_t GetSize(std::uint64_t* size) = 0;
  // Cuts the data or extends it with zeros. The position stays, even beyond the new end.
  virtual result_t SetSize(std::uint64_t size) = 0;
  virtual result_t Flush() = 0;
};

struct ByteRange {
  std::uint8_t* begin = nullptr;
  std::uint8_t* end = nullptr;
};

// Reads and writes at given positions, from several threads at once. A stream that also has this
// interface keeps its own position meanwhile.
struct IRandomAccessIO : Interface<0xDA9951FC> {
  // Reads into the range and moves `end` back to just after what was read: less than asked only at
  // the end of the data, nothing beyond it.
  virtual result_t ReadAt(std::uint64_t position, ByteRange* range) = 0;
  // Only reads from the range. After a success `end` stands just after what was written.
  virtual result_t WriteAt(std::uint64_t position, ByteRange* range) = 0;
  virtual result_t Flush() = 0;
  virtual result_t GetSize(std::uint64_t* size) = 0;
  virtual result_t SetSize(std::uint64_t size) = 0;
};

}  // namespace oxu
