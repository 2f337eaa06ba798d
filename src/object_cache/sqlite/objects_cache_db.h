// The database of an objects cache: the table "Data".
#pragma once

#include <span>

#include "object_cache/sqlite/sql_table.h"
#include "object_cache/sqlite/sqlite_data_db.h"

namespace oxu::object_cache {

// Its operations answer and raise what SqliteDataDb::Run does.
class ObjectsCacheDb final : public SqliteDataDb {
 public:
  ObjectsCacheDb(IServiceLocator* locator, const ObjectsCacheSettings& settings);

  // All entries or none.
  result_t Insert(std::span<const CacheEntry> entries);
  result_t Find(byte_range_t key, Buffer* value, std::uint64_t* expiry);
  result_t Delete(byte_range_t key);

 private:
  void CreateTables(SqliteDb& db) override;
  void ApplyLimits(SqliteDb& db, std::optional<std::uint64_t> records_to_delete,
                   std::optional<std::uint64_t> age_threshold) override;
  std::uint64_t CountRecords(SqliteDb& db) override;
  const char* JournalSettings() const override;

  const norvane::sqlite_wrappers::SqlTable table_;
  const bool use_wal_;
};

}  // namespace oxu::object_cache
