// The cache behind the expiring caches, of which there are two kinds.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include <oxu/object_cache/objects_cache.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>

namespace oxu::object_cache {

// Times and their differences are ticks of 100 nanoseconds.
inline constexpr std::uint64_t kTicksPerSecond = 10'000'000;
inline constexpr std::uint64_t kSecondsPerDay = 86'400;
inline constexpr std::uint64_t kBytesPerMb = 1'048'576;

struct ObjectsCacheSettings {
  enum Type : std::uint32_t { kReportDb = 0, kSqlite = 1 };

  std::uint32_t cacheType = kReportDb;  // any but kSqlite is that
  wstring_t dbPath;                     // the file, or the name of the database in the report
  bool useWal = false;                  // false: no journal on the disk
  bool closeOnRelease = false;          // false: the connection is abandoned
  std::optional<std::uint32_t> sizeLimitMb = {};
  std::optional<std::uint32_t> dayLimit = {};
  std::optional<std::uint64_t> recordsLimit = {};
};

struct CacheEntry {
  byte_range_t key;
  byte_range_t entry;
  std::uint64_t timeToLive = 0;
};

struct IObjectsCache : Interface<0xFE0E6E62> {
  virtual result_t Set(const vector_t<CacheEntry>& entries) = 0;
  virtual result_t Set(byte_range_t key, byte_range_t value, std::uint64_t time_to_live) = 0;
  // A record whose time is up is still found, with 0 left.
  virtual result_t Get(byte_range_t key, Buffer* value, std::uint64_t* time_left) = 0;
  virtual result_t Delete(byte_range_t key) = 0;
  virtual result_t GetCount(std::uint64_t* count) = 0;
};

// Raises what keeps the cache from being made.
ObjectPtr<IObjectsCache> CreateCache(const ObjectsCacheSettings& settings,
                                     IServiceLocator* locator);

// No later than the last time that a signed column holds.
constexpr std::uint64_t ExpiryTime(std::uint64_t now, std::uint64_t time_to_live) {
  constexpr std::uint64_t kLast = std::numeric_limits<std::int64_t>::max();
  return time_to_live > kLast - now ? kLast : now + time_to_live;
}

constexpr std::uint64_t TimeLeft(std::uint64_t now, std::uint64_t expiry) {
  return expiry > now ? expiry - now : 0;
}

}  // namespace oxu::object_cache
