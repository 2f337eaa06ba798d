/*
 * Writes lines into a ring of characters without a lock: each line reserves its stretch with one
 * fetch_add, then copies its texts there.
 */
#include "oxu/tracing/trace_channel/memory_ring_channel.h"

#include <bit>

namespace oxu {

MemoryRingChannel::MemoryRingChannel(std::uint32_t size)
    : size_(std::has_single_bit(size) ? size : 1 << 20), ring_(new char[size_]()) {}

MemoryRingChannel::~MemoryRingChannel() {
  // Being volatile, the marks are really written, though the object is about to end.
  for (volatile std::uint32_t& mark : marks_) mark = ~mark;
}

result_t MemoryRingChannel::WriteLine(const TraceChannelRecord& record) {
  const std::string_view texts[] = {record.prefix, record.message, kLineEnd};
  std::uint32_t length = 0;
  for (const std::string_view text : texts) length += static_cast<std::uint32_t>(text.size());
  // Stops counting once full, so that it doesn't overflow.
  if (filled_.load(std::memory_order_relaxed) < size_) filled_ += length;
  std::uint32_t position = position_.fetch_add(length);
  for (const std::string_view text : texts) {
    Copy(position, text);
    position += static_cast<std::uint32_t>(text.size());
  }
  return sOk;
}

void MemoryRingChannel::Copy(std::uint32_t position, std::string_view text) {
  // Atomic, since another thread may have come round the ring and be writing here, too.
  for (const char ch : text) {
    // The mask needs a power of two: with size 1024, position 1030 lands at 6. It also keeps
    // places continuous when the 32-bit position wraps.
    std::atomic_ref(ring_[position++ & (size_ - 1)]).store(ch, std::memory_order_relaxed);
  }
}

}  // namespace oxu
