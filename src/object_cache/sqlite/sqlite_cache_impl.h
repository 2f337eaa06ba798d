// The objects cache in an SQLite file.
#pragma once

#include <memory>
#include <span>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>

#include "object_cache/objects_cache.h"

namespace oxu::object_cache {

class ObjectsCacheDb;

class SqliteCacheImpl : public Implements<IObjectsCache> {
 public:
  // Opens the database, or raises CheckResultFailedException.
  SqliteCacheImpl(IServiceLocator* locator, const ObjectsCacheSettings& settings);

  result_t Set(const vector_t<CacheEntry>& entries) override;
  result_t Set(byte_range_t key, byte_range_t value, std::uint64_t time_to_live) override;
  result_t Get(byte_range_t key, Buffer* value, std::uint64_t* time_left) override;
  result_t Delete(byte_range_t key) override;
  result_t GetCount(std::uint64_t* count) override;

 protected:
  ~SqliteCacheImpl();

 private:
  result_t Insert(std::span<const CacheEntry> entries);

  const ObjectPtr<ITracer> tracer_;
  const bool close_on_release_;
  std::shared_ptr<ObjectsCacheDb> db_;
};

}  // namespace oxu::object_cache
