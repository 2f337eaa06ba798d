#include "object_cache/sqlite/sqlite_cache_impl.h"

#include <oxu/runtime/get_interface.h>

#include "object_cache/sqlite/objects_cache_db.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu::object_cache {

SqliteCacheImpl::SqliteCacheImpl(IServiceLocator* locator, const ObjectsCacheSettings& settings)
    : tracer_(GetInterfaceOrThrow<ITracer>(locator)), close_on_release_(settings.closeOnRelease) {
  if (settings.dbPath.empty()) ThrowCheckResultFailed(eInvalidArgument);
  db_ = std::make_shared<ObjectsCacheDb>(locator, settings);
  if (const result_t result = db_->Open(); Failed(result)) ThrowCheckResultFailed(result);
}

SqliteCacheImpl::~SqliteCacheImpl() {
  db_->StopTimer();
  if (!close_on_release_) {
    Trace(tracer_, kTraceWarning) << "Releasing connection without closing and flushing";
    db_->AbandonConnection();
  }
}

result_t SqliteCacheImpl::Set(const vector_t<CacheEntry>& entries) {
  return Insert({entries.data(), entries.size()});
}

result_t SqliteCacheImpl::Set(byte_range_t key, byte_range_t value, std::uint64_t time_to_live) {
  const CacheEntry entry{key, value, time_to_live};
  return Insert({&entry, 1});
}

result_t SqliteCacheImpl::Insert(std::span<const CacheEntry> entries) {
  return Guarded(tracer_, "Failed to Set records",
                 [&] { return Failed(db_->Insert(entries)) ? eUnspecified : sOk; });
}

result_t SqliteCacheImpl::Get(byte_range_t key, Buffer* value, std::uint64_t* time_left) {
  return Guarded(tracer_, "Failed to Get records", [&] {
    std::uint64_t expiry = 0;
    if (Failed(db_->Find(key, value, &expiry))) {
      Trace(tracer_, kTraceInfo) << "Value not found in cache";
      return eNotFound;
    }
    *time_left = TimeLeft(datetime::Current().ticks, expiry);
    Trace(tracer_, kTraceInfo) << "Value found in cache, ttl: " << *time_left / kTicksPerSecond
                               << " seconds";
    return sOk;
  });
}

result_t SqliteCacheImpl::Delete(byte_range_t key) {
  return Guarded(tracer_, "Failed to delete records",
                 [&] { return Failed(db_->Delete(key)) ? eNotFound : sOk; });
}

result_t SqliteCacheImpl::GetCount(std::uint64_t* count) {
  *count = 0;
  return Guarded(tracer_, "Failed to get count of records",
                 [&] { return db_->GetRecordsCount(count); });
}

}  // namespace oxu::object_cache
