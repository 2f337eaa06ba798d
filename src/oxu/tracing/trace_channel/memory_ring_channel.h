// Keeps the last lines in memory, where they are found after a crash: in the dump of the process,
// between two marks.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "oxu/tracing/trace_channel/level_channel.h"

namespace oxu {

class MemoryRingChannel : public LevelChannel<> {
 public:
  // A size that isn't a power of two stands for a megabyte.
  explicit MemoryRingChannel(std::uint32_t size = 2 << 20);
  ~MemoryRingChannel();

  // As it lies in memory.
  std::string_view ring() const { return {ring_.get(), size_}; }

 protected:
  // Never waits. When the ring is full, the oldest text is overwritten.
  result_t WriteLine(const TraceChannelRecord& record) override;

 private:
  void Copy(std::uint32_t position, std::string_view text);

  // Inverted when the channel is gone.
  volatile std::uint32_t marks_[2] = {0x20680A81, 0x179D7C30};
  const std::uint32_t size_;
  const std::unique_ptr<char[]> ring_;
  std::atomic<std::uint32_t> position_{0};  // only grows; the place in the ring is its rest
  std::atomic<std::uint32_t> filled_{0};    // no longer grows once the ring is full
};

}  // namespace oxu
