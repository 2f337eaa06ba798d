// Keeps the process's resident memory small: while active, the monitor learns how much is usual,
// and trims it when the process has long been idle or stays above that. Any thread may call it.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/value/record.h>

namespace oxu {

// Needs ITimer to be active. Uses IMemoryCacheManager and ISystemUptime where there are some.
inline constexpr FactoryClass CLSID_MemoryMonitor{0x13950C5E};

// Milliseconds.
struct MemoryMonitorSettings {
  std::uint32_t samplingPeriod = 5000;
  // For how long the process must have been idle, over its limit and untrimmed to be trimmed.
  std::uint32_t conditionTime = 15000;
  std::uint32_t reserved = 30000;
  // For how long it must have been idle and untrimmed to be trimmed whatever its size.
  std::uint32_t idleTrimTime = 600000;
};
OXU_RECORD(MemoryMonitorSettings, 0x79461FFC, samplingPeriod, conditionTime, reserved,
           idleTrimTime);

struct IMemoryMonitor : Interface<0xAB2FC8B9> {
  // It begins inactive. Stopping waits for a sample that is being taken.
  virtual result_t SetActive(bool active) = 0;
  virtual result_t IsActive(bool* active) = 0;
  virtual result_t GetWorkingSetSize(std::uint64_t* bytes) = 0;
  // Shrinks the memory cache, gives free heap back, and has the system page out what it can.
  virtual result_t TrimWorkingSet() = 0;
  // Writes the changed pages of the whole system to their disks, which can take long.
  virtual result_t FlushModifiedPages() = 0;
};

struct IMemoryMonitorSettings : Interface<0x340B9963> {
  virtual result_t SetSettings(const MemoryMonitorSettings& settings) = 0;
};

struct IMemoryMonitorSettings2 : Interface<0x0F358CF3> {
  virtual result_t SetSettings(const MemoryMonitorSettings& settings) = 0;
  virtual result_t GetSettings(MemoryMonitorSettings* settings) = 0;
};

// Of the host. In units of 100 nanoseconds.
struct ISystemUptime : Interface<0x55398936> {
  virtual result_t GetTimeSinceStart(std::uint64_t* time) = 0;
  virtual result_t GetTimeSinceResume(std::uint64_t* time) = 0;  // 0 when it has not slept
};

}  // namespace oxu
