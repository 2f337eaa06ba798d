// The objects cache in one database of the older framework's report.
#pragma once

#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>

#include "object_cache/objects_cache.h"
#include "object_cache/report/report_db.h"

namespace oxu::object_cache {

// The report deletes nothing on request: a deleted record is only marked, and is still counted.
class ReportDbCacheImpl : public Implements<IObjectsCache> {
 public:
  // Opens the database, or raises CheckResultFailedException.
  ReportDbCacheImpl(IServiceLocator* locator, ObjectPtr<IReportDb> report,
                    const ObjectsCacheSettings& settings);

  // The entries before one that fails stay stored.
  result_t Set(const vector_t<CacheEntry>& entries) override;
  result_t Set(byte_range_t key, byte_range_t value, std::uint64_t time_to_live) override;
  result_t Get(byte_range_t key, Buffer* value, std::uint64_t* time_left) override;
  result_t Delete(byte_range_t key) override;
  result_t GetCount(std::uint64_t* count) override;

 private:
  struct CacheInfo;

  result_t InitDB(const ObjectsCacheSettings& settings);
  result_t FindObject(byte_range_t key, bool create, varnel::tObjectId* object);
  result_t GetCacheInfo(varnel::tObjectId object, CacheInfo* info);
  result_t SetCacheInfo(varnel::tObjectId object, const CacheInfo& info);
  result_t GetCacheValue(varnel::tObjectId object, Buffer* value);

  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IReportDb> report_;
  const string_t name_;
};

}  // namespace oxu::object_cache
