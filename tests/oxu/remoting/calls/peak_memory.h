// How much memory something takes at its worst.
#pragma once

#include <algorithm>
#include <cstddef>
#include <fstream>
#include <limits>
#include <string>

namespace oxu {

// What the process had at most since the last ResetPeakMemory, in bytes.
inline std::size_t PeakMemory() {
  std::ifstream status("/proc/self/status");
  std::string name;
  std::size_t kilobytes = 0;
  while (status >> name && name != "VmHWM:") {
    status.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  }
  status >> kilobytes;
  return kilobytes << 10;
}

inline void ResetPeakMemory() { std::ofstream("/proc/self/clear_refs") << 5; }

// By how much `work` raises the peak. The sanitizers keep what was freed: nothing, then.
template <class Work>
std::size_t MemoryTakenBy(Work work) {
  ResetPeakMemory();
  [[maybe_unused]] const std::size_t before = PeakMemory();
  work();
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  return 0;
#else
  return PeakMemory() - std::min(before, PeakMemory());
#endif
}

}  // namespace oxu
