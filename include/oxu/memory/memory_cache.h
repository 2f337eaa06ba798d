// One budget of memory for all storage that is cached.
//
//   ObjectPtr<IMemoryCacheManagerFactory> factory;  // CLSID_MemoryCacheManagerFactory
//   ObjectPtr<IMemoryCacheManager> manager;
//   factory->Create(&settings, nullptr, manager.Ref());
//   manager->CreateCache(&cache_settings, backing, cache.Ref());
//
// Without limits a manager grants no memory: its caches then work on their backing storage.
#pragma once

#include <cstdint>

#include <oxu/memory/block_allocator.h>
#include <oxu/memory/cache_limits.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/services.h>

namespace oxu {

inline constexpr DirectClass CLSID_MemoryCacheManagerFactory{0xB4949346};
inline constexpr FactoryClass CLSID_MemoryCacheManager{0x81AC2EDF};

struct CacheSourceSettings {
  enum Flags : std::uint32_t {
    // What is still only in memory when the cache closes is lost.
    kNoFlushOnClose = 0x1,
    // The storage behind the cache is read and written in whole sectors only. Such a cache can do
    // nothing without memory, so its private sectors, or one, are kept free for it.
    kWholeSectors = 0x2,
    // Takes no memory beyond its private sectors or the low limit, whichever is more. The rest
    // stays in the storage behind it.
    kLittleMemory = 0x4,
  };

  std::uint32_t sector_size = 0;      // in bytes
  std::uint32_t private_sectors = 0;  // that no other cache takes away
  std::uint32_t flags = 0;
  std::uint32_t priority = 128;  // 0 to 255; those of lower priority give their memory first
};

struct IMemoryCacheManager : Interface<0xA574505F> {
  // Makes a cache in front of `backing`, which is written when the memory is needed elsewhere. The
  // priority is always 128. eOutOfMemory when the limit has no room for a cache of whole sectors.
  virtual result_t CreateCache(const CacheSourceSettings* settings, IRandomAccessIO* backing,
                               IRandomAccessIO** out) = 0;
  // Gives back the memory of sectors that have not been used for long.
  virtual result_t ShrinkUsedMemory() = 0;
};

struct IPriorityMemoryCacheManager : Interface<0xABDC1899> {
  virtual result_t CreateCacheWithPriority(const CacheSourceSettings* settings,
                                           IRandomAccessIO* backing, IRandomAccessIO** out) = 0;
};

// Limits in bytes, all below 4 GiB; greater ones are eOutOfMemory.

struct MemoryCacheLimits {
  std::uint32_t low = 0;          // ShrinkUsedMemory goes no further
  std::uint32_t high = 0;         // never exceeded; 0 for a cache without memory
  std::uint64_t maximum_age = 0;  // of unused sectors, in 100 nanoseconds
};

// The record's smallest and largest cache size are the low and the high limit, its age limit is the
// maximum age.
using MemoryCacheLimits2 = MemoryCacheSettings2;

struct IMemoryCacheLimitsReceiver : Interface<0xE6F54175> {
  virtual result_t SetLimits(const MemoryCacheLimits* limits) = 0;
};

struct IMemoryCacheLimits : Interface<0x9B94957F, IMemoryCacheLimitsReceiver> {
  virtual result_t GetLimits(MemoryCacheLimits* limits) = 0;
};

struct IMemoryCacheLimitsReceiver2 : Interface<0x3A5CCEFF> {
  virtual result_t SetLimits(const MemoryCacheLimits2* limits) = 0;
};

struct IMemoryCacheLimits2 : Interface<0xDAF44635, IMemoryCacheLimitsReceiver2> {
  virtual result_t GetLimits(MemoryCacheLimits2* limits) = 0;
};

struct IConstructMemoryCache : Interface<0x4D5BFE69> {
  // A percentage of the physical memory other than 0 lowers the limit of the cache to that. Where a
  // control group gives the process less memory, that counts.
  virtual result_t Construct(const MemoryCacheSettings3* settings) = 0;
};

struct IMemoryCacheManagerFactory : Interface<0x9B7F19F4> {
  // Without an allocator the manager makes one that keeps its blocks in mapped files.
  virtual result_t Create(const MemoryCacheSettings3* settings, IBlockAllocator* allocator,
                          IMemoryCacheManager** out) = 0;
};

// What a host may offer to limit the disk space behind caches: the bytes by which they exceed what
// their storage held when they were made.
struct IDiskQuota : Interface<0xADDB5EE2> {
  // Answers whether a cache that has `reserved` bytes may have `required` more.
  virtual bool Reserve(std::uint64_t reserved, std::uint64_t required) = 0;
  // A cache that has `reserved` bytes gives `size` of them back.
  virtual void ReleaseReserved(std::uint64_t reserved, std::uint64_t size) = 0;
};

}  // namespace oxu
