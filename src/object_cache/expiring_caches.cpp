/*
 * Puts a cache interface with lifetimes in seconds in front of an IObjectsCache, which counts in
 * ticks. Each operation runs through WithCache, which has GetCache make the inner cache under a
 * lock and then runs the operation with that lock released. The two concrete classes supply
 * MakeCache with their own settings, and a least life that decides when a record counts as
 * expired.
 */
#include "object_cache/expiring_caches.h"

#include <mutex>

#include <oxu/legacy/varnel.h>
#include <oxu/runtime/host_services.h>

#include "object_cache/objects_cache.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/file/scoped_revert_to_self.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/failed_call.h"

namespace oxu::object_cache {
namespace {

// Makes its inner cache at the first use, and tries again at each one until that has worked.
class ExpiringObjectsCache : public Implements<IExpiringObjectsCache> {
 public:
  result_t Set(byte_range_t key, byte_range_t value,
               const std::uint32_t* seconds_to_live) override {
    // A missing lifetime is refused before the inner cache is even made.
    if (!seconds_to_live) return eInvalidArgument;
    return WithCache([&](IObjectsCache& cache) {
      // The product is computed in 64 bits, so no 32-bit number of seconds overflows it: 60
      // seconds become 600'000'000 ticks.
      return TraceIfFailed(tracer_, cache.Set(key, value, *seconds_to_live * kTicksPerSecond),
                           "cache->Set(key, value, ttl)");
    });
  }

  result_t Get(byte_range_t key, Buffer* value) override {
    return WithCache([&](IObjectsCache& cache) {
      std::uint64_t time_left = 0;
      const result_t result = cache.Get(key, value, &time_left);
      // The inner cache still finds expired records, so value may have been filled even when the
      // answer is sExpired. With a least life of 10'000'000, a record with 9'999'999 ticks left
      // has expired; with 1, only a record with 0 left has.
      return Failed(result) ? result : time_left < least_life_ ? sExpired : sOk;
    });
  }

  result_t Delete(byte_range_t key) override {
    return WithCache([&](IObjectsCache& cache) {
      return TraceIfFailed(tracer_, cache.Delete(key), "cache->Delete(key)");
    });
  }

 protected:
  // A record with less time left than `least_life` has expired.
  ExpiringObjectsCache(const ConstructionContext& context, std::uint64_t least_life)
      : locator_(context.locator), tracer_(GetTracer(context)), least_life_(least_life) {}

  // Null when the cache is not ready.
  virtual ObjectPtr<IObjectsCache> MakeCache() = 0;

  const ObjectPtr<IServiceLocator> locator_;
  const ObjectPtr<ITracer> tracer_;

 private:
  template <class Use>
  result_t WithCache(Use use) {
    return Guarded(tracer_, nullptr, [&] {
      // The plain pointer stays good after the lock is released, because cache_ is not replaced
      // once it is set.
      IObjectsCache* const cache = GetCache();
      return cache ? use(*cache) : eNotReady;
    });
  }

  IObjectsCache* GetCache() {
    const std::lock_guard lock(lock_);
    if (!cache_) {
      // The calling thread may be impersonating a client; the cache is made with the process's own
      // rights instead.
      const security::ScopedRevertToSelf as_process;
      // If this raises or gives null, cache_ stays empty and the next operation comes here again.
      cache_ = MakeCache();
    }
    return cache_.get();
  }

  const std::uint64_t least_life_;
  // Guards the making and reading of cache_, not the operations on the cache itself.
  std::mutex lock_;
  ObjectPtr<IObjectsCache> cache_;
};

class RollbackInfoObjectsCache : public ExpiringObjectsCache {
 public:
  explicit RollbackInfoObjectsCache(const ConstructionContext& context)
      : ExpiringObjectsCache(context, kTicksPerSecond) {}

 private:
  ObjectPtr<IObjectsCache> MakeCache() override {
    wstring_t path;
    ObjectPtr<IEnvironment> environment;
    result_t result = GetInterface(locator_.get(), environment);
    // Both steps share the check below, and a failure of either is raised, which leaves cache_
    // empty.
    if (Succeeded(result)) result = environment->Expand(u"%DataFolder%", &path);
    if (Failed(TraceIfFailed(tracer_, result, "oxu::GetEnvironmentVar")))
      ThrowCheckResultFailed(result);
    filesystem::AppendPath(path, u"antimalware_rollback_info_cache.db");
    return CreateCache({.cacheType = ObjectsCacheSettings::kSqlite,
                        .dbPath = std::move(path),
                        .useWal = true,
                        .closeOnRelease = true,
                        .sizeLimitMb = 30,
                        .dayLimit = 1095,
                        .recordsLimit = 1'000'000},
                       locator_.get());
  }
};

class OrixObjectsCache : public ExpiringObjectsCache {
 public:
  explicit OrixObjectsCache(const ConstructionContext& context) : ExpiringObjectsCache(context, 1) {
    // The provider is only looked for, then let go. Opening the report needs it later, so a host
    // without one fails here at construction rather than at the first operation.
    ObjectPtr<IGRootProvider> provider;
    if (Failed(GetInterface(locator_.get(), provider))) {
      throw exception("Fail oxu::GetInterface(oxu::IGRootProvider)");
    }
  }

 private:
  ObjectPtr<IObjectsCache> MakeCache() override {
    Trace(tracer_, kTraceWarning) << "Cache not ready yet";
    Trace(tracer_, kTraceInfo) << "Initializing orix cache";
    ObjectPtr<IObjectsCache> cache;
    // The result is dropped on purpose: a failure leaves cache null, which WithCache answers as
    // eNotReady.
    Guarded(tracer_, nullptr, [&] {
      cache = CreateCache({.cacheType = ObjectsCacheSettings::kReportDb,
                           .dbPath = wstring_t(u"NorvaneOrixCache"),
                           .sizeLimitMb = 30,
                           .dayLimit = 30,
                           .recordsLimit = 1'000'000},
                          locator_.get());
    });
    return cache;
  }
};

}  // namespace

IObject* CreateRollbackInfoObjectsCache(const ConstructionContext& context) {
  // The caller takes over the reference that relinquish gives up.
  return Object<RollbackInfoObjectsCache>::New(context).relinquish();
}

IObject* CreateOrixObjectsCache(const ConstructionContext& context) {
  return Object<OrixObjectsCache>::New(context).relinquish();
}

}  // namespace oxu::object_cache
