// Priorities that are lowered for a while and then put back exactly, by any thread.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/errors/error.h"

namespace oxu::platform {

// A thread of this process. After its end everything answers kInvalidHandle: its id may be another
// thread's by then. The values are the system's own, good only for comparing and setting again.
class ThreadPriorities {
 public:
  // Of the calling thread.
  ThreadPriorities();

  std::uint32_t id() const { return id_; }
  bool IsCallingThread() const;

  Error GetCpu(int* priority) const;
  Error SetCpu(int priority) const;
  // To the lowest. kAccessDenied, and nothing changes, if the process could not raise it again.
  Error LowerCpu() const;

  Error GetIo(int* priority) const;
  Error SetIo(int priority) const;
  Error LowerIo() const;

 private:
  struct Life;
  static const std::shared_ptr<Life>& OwnLife();

  template <class Call>
  Error WhileAlive(Call call) const;

  std::uint32_t id_;
  std::shared_ptr<Life> life_;
};

// 0 very low to 4 critical. The system keeps one for each thread, which new threads inherit: the
// first thread's is read, and those of all are set.
Error GetProcessIoPriority(std::uint32_t* priority);
Error SetProcessIoPriority(std::uint32_t priority);

// The nice value of the first thread.
int ProcessPriorityClass();

}  // namespace oxu::platform
