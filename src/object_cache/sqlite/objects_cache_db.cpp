#include "object_cache/sqlite/objects_cache_db.h"

#include <algorithm>

#include "oxu/runtime/time/clock.h"

namespace oxu::object_cache {
namespace {

using norvane::sqlite_wrappers::SqlTable;
using safe_sqlite3::Statement;

constexpr std::string_view kKey = "key";
constexpr std::string_view kValue = "value";
constexpr std::string_view kExpirationTime = "expirationTime";
constexpr std::string_view kInsertionTime = "insertionTime";

SqlTable DataTable() {
  return {.name = "Data",
          .columns = {{kKey, SqlTable::Column::kBytes},
                      {kValue, SqlTable::Column::kBytes},
                      {kExpirationTime, SqlTable::Column::kInteger},
                      {kInsertionTime, SqlTable::Column::kInteger}},
          .indexes = {{.name = "key_index", .columns = {kKey}, .unique = true}}};
}

}  // namespace

ObjectsCacheDb::ObjectsCacheDb(IServiceLocator* locator, const ObjectsCacheSettings& settings)
    : SqliteDataDb(locator, settings), table_(DataTable()), use_wal_(settings.useWal) {}

result_t ObjectsCacheDb::Insert(std::span<const CacheEntry> entries) {
  const std::uint64_t now = datetime::Current().ticks;
  const auto work = [&](SqliteDb& db) {
    Statement insert = db.Prepare(table_.Insert(SqlTable::kReplace));
    for (const CacheEntry& entry : entries) {
      const safe_sqlite3::StatementResetScope use(insert);
      db.Bind(insert, entry.key, entry.entry,
              static_cast<std::int64_t>(ExpiryTime(now, entry.timeToLive)),
              static_cast<std::int64_t>(now));
      db.Step(insert);
      if (db.Changes() < 1) return eAlreadyExists;
    }
    return sOk;
  };
  return Run(work, {.reschedule = true});
}

result_t ObjectsCacheDb::Find(byte_range_t key, Buffer* value, std::uint64_t* expiry) {
  const auto work = [&](SqliteDb& db) {
    Statement select =
        db.Prepare(table_.Select({kValue, kExpirationTime, kInsertionTime}, {{kKey}}), key);
    if (!db.Step(select)) return eNotFound;
    const byte_range_t bytes = select.ColumnBlob(0);
    *expiry = static_cast<std::uint64_t>(std::max<std::int64_t>(select.ColumnInt64(1), 0));
    db.Check(select.ColumnsResult());
    value->clear();
    value->append(bytes.begin(), bytes.end());
    return sOk;
  };
  return Run(work, {.transaction = false});
}

result_t ObjectsCacheDb::Delete(byte_range_t key) {
  const auto work = [&](SqliteDb& db) {
    Statement remove = db.Prepare(table_.Delete({{kKey}}), key);
    db.Step(remove);
    return db.Changes() < 1 ? eNotFound : sOk;
  };
  return Run(work, {});
}

void ObjectsCacheDb::CreateTables(SqliteDb& db) {
  db.Execute(table_.CreateTable());
  db.Execute(table_.CreateIndexes());
}

void ObjectsCacheDb::ApplyLimits(SqliteDb& db, std::optional<std::uint64_t> records_to_delete,
                                 std::optional<std::uint64_t> age_threshold) {
  std::uint64_t deleted = 0;
  const auto remove = [&](const std::string& statement) {
    db.Execute(statement);
    deleted += static_cast<std::uint64_t>(db.Changes());
  };
  if (age_threshold) remove(table_.DeleteBelow(kInsertionTime, *age_threshold));
  if (records_to_delete > deleted) remove(table_.DeleteOldest(*records_to_delete - deleted));
  if (deleted != 0) db.Execute("PRAGMA incremental_vacuum;");
}

std::uint64_t ObjectsCacheDb::CountRecords(SqliteDb& db) {
  Statement count = db.Prepare(table_.Count());
  return db.Step(count) ? static_cast<std::uint64_t>(count.ColumnInt64(0)) : 0;
}

// With no journal at all, a transaction that fails could not be ended.
const char* ObjectsCacheDb::JournalSettings() const {
  return use_wal_ ? "PRAGMA journal_mode = WAL;"
                    "PRAGMA synchronous = NORMAL;"
                    "PRAGMA wal_autocheckpoint = 10;"
                  : "PRAGMA journal_mode = MEMORY;";
}

}  // namespace oxu::object_cache
