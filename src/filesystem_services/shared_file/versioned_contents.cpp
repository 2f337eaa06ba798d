/*
 * Composes an eight-byte header and payload into one buffer, or loads such a buffer from a file.
 * Loading doesn't judge the bytes, so callers ask IsValid() before version() or payload(), which
 * take the header for granted.
 */
#include "filesystem_services/shared_file/versioned_contents.h"

#include <array>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/value/byte_order.h>

namespace oxu {
namespace {

constexpr std::array<std::uint8_t, 4> kMarkerAndSize{0x01, 0x00, 0, VersionedContents::kHeaderSize};

}  // namespace

VersionedContents::VersionedContents(std::uint32_t version, byte_range_t payload) {
  bytes_.reserve(kHeaderSize + payload.size());
  bytes_.append(kMarkerAndSize.begin(), kMarkerAndSize.end());
  // Highest byte first, as version() reads it: 0x01020304 is stored as 01 02 03 04.
  for (int shift : {24, 16, 8, 0}) bytes_.push_back(static_cast<std::uint8_t>(version >> shift));
  bytes_.append(payload.begin(), payload.end());
}

VersionedContents::VersionedContents(const filesystem::File& file) {
  std::uint64_t size;
  ThrowIfFailed(file.GetSize(&size));
  if (size > kLargestSize) ThrowCheckFailed();
  if (size == 0) return;
  bytes_.resize_uninitialized(size);
  ByteRange range{bytes_.begin(), bytes_.end()};
  if (const result_t result = file.ReadAt(0, &range); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, "Couldn't read data from file");
  }
  // A read can succeed and still come up short, which would leave uninitialized bytes in the
  // buffer.
  if (range.end != bytes_.end()) {
    ThrowCheckFailedWithMessage("Data size read from file doesn't match expected size");
  }
}

bool VersionedContents::IsValid() const {
  // The marker alone could match in a file too short to hold a version.
  return bytes_.size() >= kHeaderSize && bytes().starts_with(kMarkerAndSize);
}

std::uint32_t VersionedContents::version() const {
  return BigEndianAt<std::uint32_t>({bytes_.data(), bytes_.size()}, kMarkerAndSize.size());
}

}  // namespace oxu
