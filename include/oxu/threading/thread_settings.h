// The settings of thread pools and of the thread manager.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/record.h>

namespace oxu {

// Of the pools that the thread manager makes.
struct ThreadPoolSettings {
  std::uint32_t minimumThreads = 0;  // started at once and never ended for idleness
  std::uint32_t maximumThreads = 0;
  std::uint32_t taskQueueMaxLength = 0;  // 0xFFFFFFFF: as long as queues can be
  duration_t idleTimeout = 0;
  bool asyncReservation = false;  // creation does not wait for the first threads
};
OXU_RECORD(ThreadPoolSettings, 0x8447E76F, minimumThreads, maximumThreads, taskQueueMaxLength,
           idleTimeout, asyncReservation);

// Of the pools whose tasks have priorities.
struct ThreadPoolParams {
  std::uint32_t MinimumThreads = 0;
  std::uint32_t MaximumThreads = 8;
  std::uint32_t DefaultThreadPriority = 0;
  bool AllowTerminating = false;  // must be false
  duration_t TerminateTimeout = 0;
  duration_t YieldTimeout = 0;
  std::uint32_t TasksQueueMaxLen = 0x1000000;
  duration_t MaxIdleTimeout = 0;
};
OXU_RECORD(ThreadPoolParams, 0x31752E60, MinimumThreads, MaximumThreads, DefaultThreadPriority,
           AllowTerminating, TerminateTimeout, YieldTimeout, TasksQueueMaxLen, MaxIdleTimeout);

struct ThreadManagerSettings {
  std::uint32_t maximumThreads = 0;
  duration_t idleTimeout = 0;
};
OXU_RECORD(ThreadManagerSettings, 0xB169848C, maximumThreads, idleTimeout);

}  // namespace oxu
