// Limits of the memory cache. Sizes are in bytes.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/record.h>

namespace oxu {

struct MemoryCacheSettings2 {
  std::uint64_t minimumCacheSize = 0;
  std::uint64_t maximumCacheSize = 0;
  duration_t shrinkAgeLimit = 0;
};
OXU_RECORD(MemoryCacheSettings2, 0x554BA3B3, minimumCacheSize, maximumCacheSize, shrinkAgeLimit);

struct MemoryCacheSettings3 {
  std::uint64_t minimumCacheSize = 0;
  std::uint32_t physicalMemoryPercentageLimit = 0;
  std::uint64_t absoluteCacheLimit = 0;
  duration_t shrinkAgeLimit = 0;
};
OXU_RECORD(MemoryCacheSettings3, 0x224C9325, minimumCacheSize, physicalMemoryPercentageLimit,
           absoluteCacheLimit, shrinkAgeLimit);

}  // namespace oxu
