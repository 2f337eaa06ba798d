/*
 * Turns callers' settings into the limits of one memory budget, and makes the caches that share
 * it. The factory at the end creates a manager, hands it the caller's block allocator if there is
 * one, and then calls Construct, which computes the limits and passes them to the budget. Each
 * cache gets the same budget, allocator and optional disk quota from CreateCache. The allocator is
 * made at first need under its own lock, while the limits are kept in the budget alone.
 */
#include "oxu/memory/memory_cache/memory_cache_manager_impl.h"

#include <algorithm>
#include <limits>

#include "oxu/memory/block_allocator/allocators_factory.h"
#include "oxu/memory/memory_cache/cached_source_impl.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/memory/pages.h"

namespace oxu {
namespace {

// Ages arrive in milliseconds and are kept in ticks of 100 ns, the unit in which the budget
// subtracts them from the monotonic clock: 5,000 ms become 50,000,000 ticks.
constexpr std::uint64_t kTicksPerMillisecond = 10'000;

// Raises eOutOfMemory for more than a limit can be.
std::uint32_t ToLimit(std::uint64_t size) {
  // 4,294,967,295 still passes; 4 GiB would become 0 in the conversion below.
  if (size > std::numeric_limits<std::uint32_t>::max()) ThrowResultCodeException(eOutOfMemory);
  return static_cast<std::uint32_t>(size);
}

}  // namespace

MemoryCacheManagerImpl::MemoryCacheManagerImpl(IServiceLocator* locator)
    : ObjectBase(locator), budget_(std::make_shared<MemoryBudget>(ObjectPtr<ITracer>(tracer()))) {
  // The quota is optional. Without one the caches get a null quota, and their disk reservations
  // succeed without doing anything.
  if (Succeeded(GetInterface(locator, quota_))) {
    Trace(tracer(), kTraceInfo) << "Memory cache manager received disk quota";
  }
}

// Answers the allocator that was set or made before, or makes the default one. The lock covers
// both the check and the creation, so two threads can't make one each. Failure is raised, not
// returned, so callers run this inside Guarded.
ObjectPtr<IBlockAllocator> MemoryCacheManagerImpl::EnsureBlockAllocator() {
  const CriticalSectionGuard guard(allocator_lock_);
  if (allocator_) {
    Trace(tracer(), kTraceNotable) << "cache\tusing existing block allocator";
    return allocator_;
  }
  const auto factory = Object<memory_cache::AllocatorsFactory>::New(ObjectPtr<ITracer>(tracer()));
  if (const result_t result = factory->Create({}, allocator_.Ref()); Failed(result)) {
    ThrowCheckResultFailed(result);
  }
  Trace(tracer(), kTraceNotable) << "cache\tcreated default block allocator";
  return allocator_;
}

// The high limit is the smaller of the absolute limit and the percentage of usable memory; a
// percentage of 0 leaves the absolute limit alone. With 8 GiB usable, 25 percent and an absolute
// limit of 512 MiB, it is 512 MiB, not 2 GiB.
result_t MemoryCacheManagerImpl::Construct(const MemoryCacheSettings3* settings) {
  if (!settings) return eInvalidArgument;
  return Guarded(tracer(), "cache\t", [&] {
    EnsureBlockAllocator();
    const std::uint32_t low = ToLimit(settings->minimumCacheSize);
    std::uint64_t high = ToLimit(settings->absoluteCacheLimit);
    const std::uint32_t percentage = settings->physicalMemoryPercentageLimit;
    if (percentage > 100) return eOutOfMemory;
    if (percentage != 0) {
      std::uint64_t memory;
      if (const platform::Error error = platform::GetUsableMemory(&memory)) {
        ThrowCheckResultFailedWithMessage(Win32ErrorToResult(error), "Expression failed");
      }
      // The absolute limit has passed ToLimit, so the smaller of the two fits 32 bits and the cast
      // below loses nothing.
      high = std::min(high, memory * percentage / 100);
    }
    Trace(tracer(), kTraceInfo) << "Calculated memory cache settings: " << low << " : " << high;
    const MemoryCacheLimits limits{
        .low = low,
        .high = static_cast<std::uint32_t>(high),
        .maximum_age = settings->shrinkAgeLimit * kTicksPerMillisecond,
    };
    return SetLimits(&limits);
  });
}

// When the high limit falls below what is allocated, the budget shrinks before this returns, which
// can mean waiting for caches that are in use.
result_t MemoryCacheManagerImpl::SetLimits(const MemoryCacheLimits* limits) {
  if (!limits) return eInvalidArgument;
  return Guarded(tracer(), "cache\t", [&] {
    EnsureBlockAllocator();
    budget_->SetLimits(*limits);
  });
}

result_t MemoryCacheManagerImpl::GetLimits(MemoryCacheLimits* limits) {
  if (!limits) return eInvalidArgument;
  *limits = budget_->GetLimits();
  return sOk;
}

result_t MemoryCacheManagerImpl::SetLimits(const MemoryCacheLimits2* limits) {
  if (!limits) return eInvalidArgument;
  return Guarded(tracer(), "cache\t", [&] {
    // Both sizes are converted before the budget is touched, so one that is too large leaves the
    // old limits in force.
    const MemoryCacheLimits converted{
        .low = ToLimit(limits->minimumCacheSize),
        .high = ToLimit(limits->maximumCacheSize),
        .maximum_age = limits->shrinkAgeLimit * kTicksPerMillisecond,
    };
    return SetLimits(&converted);
  });
}

// The division drops parts of a millisecond: an age of 15,000 ticks, set through the other
// overload, is answered as 1.
result_t MemoryCacheManagerImpl::GetLimits(MemoryCacheLimits2* limits) {
  if (!limits) return eInvalidArgument;
  const MemoryCacheLimits current = budget_->GetLimits();
  *limits = {current.low, current.high,
             static_cast<duration_t>(current.maximum_age / kTicksPerMillisecond)};
  return sOk;
}

result_t MemoryCacheManagerImpl::GetBlockAllocator(IBlockAllocator** out) {
  // The caller gets a reference of its own to release; the manager keeps its own in `allocator_`.
  return Guarded(tracer(), "cache\t", [&] { *out = EnsureBlockAllocator().relinquish(); });
}

result_t MemoryCacheManagerImpl::ShrinkUsedMemory() {
  return Guarded(tracer(), "cache\t", [&] { budget_->ShrinkUsedMemory(); });
}

// Its callers may pass settings that end before the priority.
result_t MemoryCacheManagerImpl::CreateCache(const CacheSourceSettings* settings,
                                             IRandomAccessIO* backing, IRandomAccessIO** out) {
  // In the middle of the byte's range: a cache of priority 200 that needs memory asks this one
  // before those of 200 and above, and one of priority 50 asks it only after those of 50 and
  // below.
  return CreateCache(settings, 128, backing, out);
}

// The priority that callers pass may be a single byte.
result_t MemoryCacheManagerImpl::CreateCacheWithPriority(const CacheSourceSettings* settings,
                                                         IRandomAccessIO* backing,
                                                         IRandomAccessIO** out) {
  if (!settings) return eInvalidArgument;
  // Only the low byte counts, so 300 becomes 44, and whatever stands in the upper bytes has no
  // effect.
  return CreateCache(settings, static_cast<std::uint8_t>(settings->priority), backing, out);
}

result_t MemoryCacheManagerImpl::CreateCache(const CacheSourceSettings* settings,
                                             std::uint8_t priority, IRandomAccessIO* backing,
                                             IRandomAccessIO** out) {
  if (!settings || !out) return eInvalidArgument;
  return Guarded(tracer(), "cache\t", [&] {
    ObjectPtr<IBlockAllocator> allocator = EnsureBlockAllocator();
    // This is traced but not refused here. With a high limit of 0, AcquireBlock turns down every
    // sector, so such a cache has to work on its backing storage directly until limits are set.
    if (budget_->GetLimits().high == 0) {
      Trace(tracer(), kTraceError) << "cache\tAttempting to create cache from uninitialized "
                                      "MemoryCacheManager (pass correct MemoryCacheSettings2 to "
                                      "fix it)";
    }
    ObjectPtr<CachedSourceImpl> cache;
    result_t result = Object<CachedSourceImpl>::CreateInstance(GetServiceLocator(), cache);
    if (Failed(result)) return result;
    result = cache->Init(budget_, std::move(allocator), ObjectPtr<IRandomAccessIO>(backing),
                         *settings, priority, quota_);
    // `*out` is written only on success. After a failed Init the pointer `cache` still owns the
    // object and releases it.
    if (Succeeded(result)) *out = cache.relinquish();
    return result;
  });
}

namespace {

// Creates managers that are independent of each other: every one has its own budget, so the limits
// of one don't count the memory of another's caches.
class MemoryCacheManagerFactory : public ObjectBase, public Implements<IMemoryCacheManagerFactory> {
 public:
  explicit MemoryCacheManagerFactory(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t Create(const MemoryCacheSettings3* settings, IBlockAllocator* allocator,
                  IMemoryCacheManager** out) override {
    ObjectPtr<MemoryCacheManagerImpl> impl;
    result_t result = Object<MemoryCacheManagerImpl>::CreateInstance(GetServiceLocator(), impl);
    if (Failed(result)) {
      return Fail(result,
                  "Object<MemoryCacheManagerImpl>::CreateInstance(GetServiceLocator(), "
                  "impl.Ref())");
    }
    // This must come before Construct, which makes a default allocator when none is set. Null
    // settings are left for Construct to refuse.
    if (allocator) impl->SetBlockAllocator(allocator);
    result = impl->Construct(settings);
    if (Failed(result)) return Fail(result, "impl->Construct(&settings)");
    *out = impl.relinquish();
    return sOk;
  }

 private:
  // Traces a failed call and answers its result unchanged, so that Create can do both in one
  // statement. A default argument is evaluated at the call, so `at` belongs to the failing place
  // in Create.
  result_t Fail(result_t result, const char* call,
                SourcePosition at = SourcePosition::Here()) const {
    Trace(tracer(), kTraceError) << CheckFailureLocation{at.file, at.line, call,
                                                         "OXU_SUCCEEDED(_result)"}
                                 << "result = " << ResultCodeWithText{result};
    return result;
  }
};

}  // namespace

IObject* CreateMemoryCacheManagerFactory(const ConstructionContext& context) {
  // The reference passes to the caller, who must release it.
  return Object<MemoryCacheManagerFactory>::New(context.locator).relinquish();
}

}  // namespace oxu
