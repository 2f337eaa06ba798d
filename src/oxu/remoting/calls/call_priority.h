// A caller whose priorities are lowered has its call served with the same ones.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace oxu::remoting {

enum PriorityKinds : std::uint16_t {
  kThreadPriority = 0x1,
  kIoPriority = 0x2,
  kMemoryPriority = 0x4,
};

// As it is sent: a code for each kind, and 0.
using CallPriority = std::array<std::uint8_t, 4>;

// Of the calling thread; none unless one of `kinds` is lowered.
std::optional<CallPriority> CaptureCallPriority(std::uint16_t kinds);

// Lowers, for its life, those of the thread's `kinds` that the caller had lowered.
//
// Only the I/O priority reaches the system, which has no page priority and would not give the CPU
// priority back. The others are remembered, and travel on with the calls that the thread makes.
class ScopedCallPriority {
 public:
  ScopedCallPriority(std::uint16_t kinds, const std::optional<CallPriority>& priority);
  ScopedCallPriority(const ScopedCallPriority&) = delete;
  ~ScopedCallPriority();

 private:
  const std::uint16_t outer_lowered_;
  std::optional<std::uint32_t> outer_io_priority_;
};

}  // namespace oxu::remoting
