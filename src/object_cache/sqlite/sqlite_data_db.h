// A database whose records may be lost: it is made anew when it is damaged, and a timer keeps it
// within its limits.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <oxu/threading/timer.h>

#include "object_cache/objects_cache.h"
#include "object_cache/sqlite/sqlite_db.h"
#include "platform/files/file.h"
#include "platform/threads/critical_section.h"

namespace oxu::object_cache {

using norvane::sqlite_wrappers::SqliteDb;
using norvane::sqlite_wrappers::SqliteError;

// Has to be held by a shared pointer. All operations may be called from any thread.
class SqliteDataDb : public std::enable_shared_from_this<SqliteDataDb> {
 public:
  // Takes the path and the limits of the settings. Raises when the locator has no timer.
  SqliteDataDb(IServiceLocator* locator, const ObjectsCacheSettings& settings);
  virtual ~SqliteDataDb();

  result_t Open();
  // When it returns, the limit check is not running and never will.
  void StopTimer();
  void AbandonConnection();

  // Raises the SqliteErrors that Run does.
  result_t GetRecordsCount(std::uint64_t* count);
  result_t FitInLimits();

 protected:
  using Work = std::function<result_t(SqliteDb&)>;
  struct WorkOptions {
    bool transaction = true;
    bool reschedule = false;  // a change brings the limit check forward
    bool retry = true;        // once, on the repaired database
  };

  // Answers what the work does, or eUnspecified for a full disk or a damaged database. Other
  // failures are raised. Only a transaction whose work succeeds is committed.
  result_t Run(const Work& work, WorkOptions options);

  virtual void CreateTables(SqliteDb& db) = 0;
  virtual void ApplyLimits(SqliteDb& db, std::optional<std::uint64_t> records_to_delete,
                           std::optional<std::uint64_t> age_threshold) = 0;
  virtual std::uint64_t CountRecords(SqliteDb& db) = 0;
  virtual const char* JournalSettings() const = 0;

 private:
  class LimitCheckTask;

  result_t OpenOrCreate();
  void OpenConnection();
  void CreateDatabase();
  void FillDatabase();
  void NoteFile();
  // Whether the database is of use again. What it held is lost only if it was really damaged.
  bool Repair(const SqliteError& error);
  bool RemoveFiles();
  void Rollback();

  void Trim();
  // How many of the records are too much, by their number or their size; none within the limits.
  std::optional<std::uint64_t> Excess(std::uint64_t count);
  std::uint64_t UsedSize();
  std::optional<std::uint64_t> AgeThreshold() const;
  void ScheduleLimitCheck(duration_t delay);

  const ObjectPtr<ITracer> tracer_;
  const ObjectsCacheSettings settings_;
  ObjectPtr<ITimer> timer_;

  platform::CriticalSection lock_;
  platform::File file_;  // the one that a repair is about
  SqliteDb db_;
  bool timer_enabled_ = true;
  ObjectPtr<IRunnable> task_;
  std::optional<std::uint64_t> check_due_;  // by the performance counter, while a check waits
};

}  // namespace oxu::object_cache
