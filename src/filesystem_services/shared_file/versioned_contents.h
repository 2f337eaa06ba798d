// What a shared file and its backup hold: a marker (0x0100), the size of the header (8), a version,
// all big-endian, and the payload.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

#include "oxu/runtime/file/file.h"

namespace oxu {

class VersionedContents {
 public:
  static constexpr std::size_t kHeaderSize = 8;
  static constexpr std::uint64_t kLargestSize = 0xFFFFFFFF;

  // The payload must leave room for the header.
  VersionedContents(std::uint32_t version, byte_range_t payload);

  // All of a file, whatever is in it. Raises when it can't be read or is too large.
  explicit VersionedContents(const filesystem::File& file);

  bool IsValid() const;
  byte_range_t bytes() const { return bytes_; }

  // Of valid contents.
  std::uint32_t version() const;
  byte_range_t payload() const { return {bytes_.begin() + kHeaderSize, bytes_.end()}; }

 private:
  vector_t<std::uint8_t> bytes_;
};

}  // namespace oxu
