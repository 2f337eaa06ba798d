// Makes caches that share one budget and one block allocator.
#pragma once

#include <memory>

#include <oxu/memory/memory_cache.h>

#include "oxu/memory/memory_cache/memory_budget.h"
#include "oxu/runtime/object/object.h"
#include "platform/threads/critical_section.h"

namespace oxu {

class MemoryCacheManagerImpl
    : public ObjectBase,
      public Implements<IMemoryCacheManager, IPriorityMemoryCacheManager, IMemoryCacheLimits,
                        IMemoryCacheLimits2, IConstructMemoryCache, IBlockAllocatorSource> {
 public:
  // The caches respect the disk quota of the locator, if that has one.
  explicit MemoryCacheManagerImpl(IServiceLocator* locator);

  // Before anything else. Without it the manager makes its own when it first needs one.
  void SetBlockAllocator(IBlockAllocator* allocator) {
    allocator_ = ObjectPtr<IBlockAllocator>(allocator);
  }

  result_t CreateCache(const CacheSourceSettings* settings, IRandomAccessIO* backing,
                       IRandomAccessIO** out) override;
  result_t CreateCacheWithPriority(const CacheSourceSettings* settings, IRandomAccessIO* backing,
                                   IRandomAccessIO** out) override;
  result_t ShrinkUsedMemory() override;

  result_t SetLimits(const MemoryCacheLimits* limits) override;
  result_t GetLimits(MemoryCacheLimits* limits) override;
  result_t SetLimits(const MemoryCacheLimits2* limits) override;
  result_t GetLimits(MemoryCacheLimits2* limits) override;

  result_t Construct(const MemoryCacheSettings3* settings) override;
  result_t GetBlockAllocator(IBlockAllocator** out) override;

 private:
  result_t CreateCache(const CacheSourceSettings* settings, std::uint8_t priority,
                       IRandomAccessIO* backing, IRandomAccessIO** out);
  ObjectPtr<IBlockAllocator> EnsureBlockAllocator();

  const std::shared_ptr<MemoryBudget> budget_;
  ObjectPtr<IDiskQuota> quota_;

  platform::CriticalSection allocator_lock_;
  ObjectPtr<IBlockAllocator> allocator_;
};

// For the module's table of classes.
IObject* CreateMemoryCacheManagerFactory(const ConstructionContext& context);

}  // namespace oxu
