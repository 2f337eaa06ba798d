/*
 * Answers the calling thread's priorities in the shared numbers: the I/O priority is asked of the
 * system, the page priority is fixed at 5, and the CPU priority is looked up in a table by nice
 * value.
 */
#include "oxu/runtime/sync/thread_priority.h"

#include "platform/threads/thread.h"

namespace oxu {
namespace {

// From the most urgent to the least.
constexpr struct {
  std::int32_t priority;
  int up_to;  // the last nice value that counts as this priority
} kCpuPriorities[] = {{15, -16}, {2, -8}, {1, -1}, {0, 0}, {-1, 7}, {-2, 15}};

}  // namespace

result_t QueryCurrentThreadInformation(std::uint32_t information_class, std::uint32_t* value) {
  switch (information_class) {
    case kThreadIoPriority: {
      const auto priority = platform::CurrentThreadIoPriority();
      if (!priority) return eUnspecified;
      *value = *priority;
      return sOk;
    }
    case kThreadPagePriority:
      *value = 5;
      return sOk;
  }
  return eNotSupported;
}

std::uint32_t GetCurrentThreadIoPriority() {
  std::uint32_t priority;
  // A failed query leaves the variable unset, so it is read only after success.
  return Succeeded(QueryCurrentThreadInformation(kThreadIoPriority, &priority)) ? priority : 2;
}

std::uint32_t GetCurrentThreadMemoryPriority() {
  std::uint32_t priority;
  const result_t result = QueryCurrentThreadInformation(kThreadPagePriority, &priority);
  return Succeeded(result) && priority < 5 ? 2 : 5;
}

std::int32_t GetCurrentThreadCpuPriority() {
  const int nice_value = platform::CurrentThreadNiceValue();
  // The first step that reaches the nice value wins, so the table must stay in rising order of
  // up_to: -10 passes -16 and stops at -8, which gives 2, while 16 passes every step and gives
  // -15.
  for (const auto& step : kCpuPriorities) {
    if (nice_value <= step.up_to) return step.priority;
  }
  return -15;
}

result_t SetThreadIoPriority(std::uint32_t priority) {
  return Win32ErrorToResult(platform::SetThreadIoPriority(0, priority));
}

}  // namespace oxu
