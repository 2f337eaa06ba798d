/*
 * Passes bytes between memory and an IIO stream, which may take or give fewer than it is asked to.
 * Both directions share one loop that goes on until the whole size is done or a call fails.
 * Writing goes through a buffer first, reading does not.
 */
#include "oxu/serialization/type_programs/byte_stream.h"

#include <algorithm>
#include <cstring>

namespace oxu {
namespace {

// Calls transfer(place, size, &done) until all is done. A stream that does nothing is at its end.
template <class Place, class Transfer>
result_t TransferAll(Place* place, std::size_t size, Transfer transfer) {
  // The stream counts in 32 bits, so 0x60000000 bytes go as 0x40000000 and then 0x20000000.
  while (size != 0) {
    const auto part = static_cast<std::uint32_t>(std::min<std::size_t>(size, 0x40000000));
    std::uint32_t done = 0;
    if (const result_t result = transfer(place, part, &done); Failed(result)) return result;
    // With more done than asked, size would wrap around below.
    if (done == 0 || done > part) return eBufferTooSmall;
    place += done;
    size -= done;
  }
  return sOk;
}

}  // namespace

result_t StreamSink::Write(const void* bytes, std::size_t size) {
  if (size > sizeof(buffer_) - size_) {
    if (const result_t result = Flush(); Failed(result)) return result;
    // The buffer was flushed just before, so the bytes keep their order.
    if (size >= sizeof(buffer_)) return WriteThrough(static_cast<const std::uint8_t*>(bytes), size);
  }
  if (size != 0) std::memcpy(buffer_ + size_, bytes, size);
  size_ += size;
  return sOk;
}

result_t StreamSink::Flush() {
  const std::size_t size = size_;
  // Emptied before the call, so a failed write is not repeated by a later Flush.
  size_ = 0;
  return WriteThrough(buffer_, size);
}

result_t StreamSink::WriteThrough(const std::uint8_t* bytes, std::size_t size) {
  return TransferAll(bytes, size, [&](const std::uint8_t* place, std::uint32_t part, auto* done) {
    return stream_.Write(place, part, done);
  });
}

result_t StreamSource::Read(void* bytes, std::size_t size) {
  return TransferAll(
      static_cast<std::uint8_t*>(bytes), size,
      [&](void* place, std::uint32_t part, auto* done) { return stream_.Read(place, part, done); });
}

}  // namespace oxu
