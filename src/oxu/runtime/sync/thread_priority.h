// How urgently the system serves the calling thread.
//
// Remote calls carry these values, so they are in the numbers that all peers share.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>

namespace oxu {

enum ThreadInformationClass : std::uint32_t {
  kThreadIoPriority = 22,
  kThreadPagePriority = 24,
};

// eNotSupported for any other class.
result_t QueryCurrentThreadInformation(std::uint32_t information_class, std::uint32_t* value);

// 0 very low, 1 low, 2 normal, 3 high; 2 when the system doesn't tell.
std::uint32_t GetCurrentThreadIoPriority();

// 2 low, 5 normal. This system has no such priority: always 5.
std::uint32_t GetCurrentThreadMemoryPriority();

// One of -15 (idle), -2, -1, 0 (normal), 1, 2 and 15 (time critical).
std::int32_t GetCurrentThreadCpuPriority();

// The calling thread's.
result_t SetThreadIoPriority(std::uint32_t priority);

}  // namespace oxu
