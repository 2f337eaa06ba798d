#include "oxu/runtime/sync/thread_priority.h"

#include "platform/threads/thread.h"

namespace oxu {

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
  return Succeeded(QueryCurrentThreadInformation(kThreadIoPriority, &priority)) ? priority : 2;
}

std::uint32_t GetCurrentThreadMemoryPriority() {
  std::uint32_t priority;
  const result_t result = QueryCurrentThreadInformation(kThreadPagePriority, &priority);
  return Succeeded(result) && priority < 5 ? 2 : 5;
}

std::int32_t GetCurrentThreadCpuPriority() {
  // From the most urgent nice values to the least.
  constexpr struct {
    int up_to;
    std::int32_t priority;
  } kPriorities[] = {{-16, 15}, {-8, 2}, {-1, 1}, {0, 0}, {7, -1}, {15, -2}};
  const int nice_value = platform::CurrentThreadNiceValue();
  for (const auto& [up_to, priority] : kPriorities) {
    if (nice_value <= up_to) return priority;
  }
  return -15;
}

}  // namespace oxu
