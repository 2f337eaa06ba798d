/*
 * Chooses the storage for a cache by its cacheType and constructs it with the given settings.
 */
#include "object_cache/objects_cache.h"

#include "object_cache/report/report_db_cache_impl.h"
#include "object_cache/report/varnel_report_db.h"
#include "object_cache/sqlite/sqlite_cache_impl.h"
#include "oxu/runtime/object/object.h"

namespace oxu::object_cache {

ObjectPtr<IObjectsCache> CreateCache(const ObjectsCacheSettings& settings,
                                     IServiceLocator* locator) {
  if (settings.cacheType == ObjectsCacheSettings::kSqlite) {
    return Object<SqliteCacheImpl>::New(locator, settings);
  }
  // The VarnelReportDb opens the report in its constructor, so a missing or corrupt report raises
  // before the cache object exists.
  return Object<ReportDbCacheImpl>::New(locator, Object<VarnelReportDb>::New(locator), settings);
}

}  // namespace oxu::object_cache
