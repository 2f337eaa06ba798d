// What the process uses of the machine, and using less.
#pragma once

#include <cstdint>

#include "platform/errors/error.h"

namespace oxu::platform {

class ProcessMeter {
 public:
  // Since the system started, its sleep included.
  virtual std::uint64_t Milliseconds() = 0;
  virtual std::uint32_t ProcessorCount() = 0;

  // In the kernel and outside it, of all threads, in 100 nanoseconds.
  virtual Error GetProcessorTime(std::uint64_t* ticks) = 0;
  virtual Error GetResidentSize(std::uint64_t* bytes) = 0;

  // Gives the heap's free pages back, and has the system page out private memory if it has a place
  // for it.
  virtual Error Trim() = 0;

  // Returns when the changed pages of all files of the system have been written.
  virtual void FlushModifiedPages() = 0;

 protected:
  ~ProcessMeter() = default;
};

ProcessMeter& OwnProcessMeter();

}  // namespace oxu::platform
