#include <oxu/host/memory_cache.h>

#include <utility>

#include <oxu/host/host.h>
#include <oxu/host/task.h>
#include <oxu/memory/memory_cache.h>
#include <oxu/runtime/implements.h>
#include <oxu/threading/timer.h>

namespace oxu::host {
namespace {

// Each open temporary IO may keep 16 MiB, and all together the rest of the limits. What is beyond is
// in files.
constexpr MemoryCacheSettings3 kLimits{.minimumCacheSize = 16 << 20,
                                       .physicalMemoryPercentageLimit = 10,
                                       .absoluteCacheLimit = 1 << 30,
                                       .shrinkAgeLimit = 60'000};

// Up to 16 MiB of freed blocks stay for the next temporary IO, for a minute at most: to take memory
// from the system and give it back costs more than to decode a mail into it.
constexpr CachedAllocatorSettings kSpare{.max_cached_blocks = 256};
constexpr duration_t kSpareTime = 60'000;

// The module's own, whose caches would take all that the limit allows.
class MemoryCache : public Implements<IMemoryCacheManager, IPriorityMemoryCacheManager> {
 public:
  MemoryCache(ObjectPtr<IMemoryCacheManager> manager, ObjectPtr<ICachedAllocator> blocks)
      : manager_(std::move(manager)),
        with_priority_(QueryInterfaceOrThrow<IPriorityMemoryCacheManager>(manager_.get())),
        blocks_(std::move(blocks)) {}

  // The manager's limits can be asked for here too.
  result_t QueryInterface(iid_t id, void** out) override {
    const result_t result = Implements::QueryInterface(id, out);
    return Succeeded(result) ? result : manager_->QueryInterface(id, out);
  }

  result_t CreateCache(const CacheSourceSettings* settings, IRandomAccessIO* backing,
                       IRandomAccessIO** out) override {
    if (!settings) return eInvalidArgument;
    // Without the priority, which callers may not have.
    const CacheSourceSettings frugal{.sector_size = settings->sector_size,
                                     .private_sectors = settings->private_sectors,
                                     .flags = settings->flags | CacheSourceSettings::kLittleMemory};
    return manager_->CreateCache(&frugal, backing, out);
  }
  result_t CreateCacheWithPriority(const CacheSourceSettings* settings, IRandomAccessIO* backing,
                                   IRandomAccessIO** out) override {
    if (!settings) return eInvalidArgument;
    CacheSourceSettings frugal = *settings;
    frugal.flags |= CacheSourceSettings::kLittleMemory;
    return with_priority_->CreateCacheWithPriority(&frugal, backing, out);
  }
  result_t ShrinkUsedMemory() override {
    const result_t result = manager_->ShrinkUsedMemory();
    return Failed(result) ? result : blocks_->Shrink(0);
  }

 private:
  const ObjectPtr<IMemoryCacheManager> manager_;
  const ObjectPtr<IPriorityMemoryCacheManager> with_priority_;
  const ObjectPtr<ICachedAllocator> blocks_;
};

}  // namespace

ObjectPtr<IObject> MakeMemoryCache(const Host& host) {
  ObjectPtr<IBlockAllocator> blocks;
  ThrowIfFailed(host.Make<IBlockAllocatorsFactory>(CLSID_BlockAllocatorsFactory)
                    ->Create({&kSpare, BlockAllocatorChoice::kCached, nullptr}, blocks.Ref()));
  ObjectPtr<IMemoryCacheManager> manager;
  ThrowIfFailed(host.Make<IMemoryCacheManagerFactory>(CLSID_MemoryCacheManagerFactory)
                    ->Create(&kLimits, blocks.get(), manager.Ref()));
  const auto spare = QueryInterfaceOrThrow<ICachedAllocator>(blocks.get());
  if (ObjectPtr<ITimer> timer; Succeeded(GetInterface(host.locator(), timer))) {
    timer->SetPeriodic(MakeTask([spare] { spare->Shrink(0); }).get(), kSpareTime);
  }
  return ObjectPtr<IMemoryCacheManager>(MakeObject<MemoryCache>(std::move(manager), spare));
}

}  // namespace oxu::host
