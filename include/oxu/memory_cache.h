// One budget of memory for all storage that is cached.
#pragma once

#include <cstdint>

#include <oxu/io.h>

namespace oxu {

struct CacheSourceSettings {
  enum Flags : std::uint32_t {
    // What is still only in memory when the cache closes is lost.
    kNoFlushOnClose = 0x1,
    // The storage behind the cache is read and written in whole sectors only.
    kWholeSectors = 0x2,
  };

  std::uint32_t sector_size = 0;      // in bytes
  std::uint32_t private_sectors = 0;  // that no other cache takes away
  std::uint32_t flags = 0;
  std::uint32_t priority = 128;  // 0 to 255; those of lower priority give their memory first
};

struct IMemoryCacheManager : Interface<0xA574505F> {
  // Makes a cache in front of `backing`, which is written when the memory is needed elsewhere. The
  // priority is always 128.
  virtual result_t CreateCache(const CacheSourceSettings* settings, IRandomAccessIO* backing,
                               IRandomAccessIO** out) = 0;
  // Gives back the memory of sectors that have not been used for long.
  virtual result_t ShrinkUsedMemory() = 0;
};

struct IPriorityMemoryCacheManager : Interface<0xABDC1899> {
  virtual result_t CreateCacheWithPriority(const CacheSourceSettings* settings,
                                           IRandomAccessIO* backing, IRandomAccessIO** out) = 0;
};

}  // namespace oxu
