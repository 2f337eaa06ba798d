// Keeps a thread of low priority from holding up those who wait for its database lock.
#pragma once

#include <cstdint>

#include <oxu/runtime/services.h>
#include <oxu/system_services/thread_performance.h>

namespace data_storage {

// While it lives, the calling thread's I/O priority is at least normal, unless the whole process has
// a lower one, and the locator's performance manager, if it has one, leaves the thread alone.
class ThreadIoPriorityBoost {
 public:
  explicit ThreadIoPriorityBoost(oxu::IServiceLocator* locator);
  ThreadIoPriorityBoost(const ThreadIoPriorityBoost&) = delete;
  ThreadIoPriorityBoost& operator=(const ThreadIoPriorityBoost&) = delete;
  ~ThreadIoPriorityBoost();

 private:
  oxu::ObjectPtr<oxu::IPerformanceRevertScope> freeze_;
  std::uint32_t former_priority_;
};

}  // namespace data_storage
