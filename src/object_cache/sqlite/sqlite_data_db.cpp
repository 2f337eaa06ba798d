#include "object_cache/sqlite/sqlite_data_db.h"

#include <algorithm>
#include <mutex>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/time/clock.h"
#include "sqlite_loader/database_files.h"

namespace oxu::object_cache {
namespace {

constexpr duration_t kCheckInterval = 900'000;
constexpr duration_t kCheckDelayAfterChange = 300'000;

// For other processes that have found the same damage.
constexpr duration_t kRepairWait = 1'000;

constexpr char kConnectionSettings[] =
    "PRAGMA synchronous = OFF;"
    "PRAGMA auto_vacuum = INCREMENTAL;"
    "PRAGMA journal_size_limit = 0;"
    "PRAGMA encoding = 'UTF-8';"
    "PRAGMA temp_store = MEMORY;";

// Gives the space of the log back, which a trimming itself fills.
constexpr char kFoldLog[] = "PRAGMA wal_checkpoint(TRUNCATE);";

constexpr char kTurningOff[] = "Cannot create db for objects cache, turning off objects cache";

// Empty for a bare file name.
wstring_view_t FolderOf(wstring_view_t path) {
  const char16_t* end = filesystem::FindFileName(path.begin(), path.end());
  if (end - path.begin() > 1) --end;
  return {path.begin(), end};
}

bool IsBlank(SqliteDb& db) {
  safe_sqlite3::Statement anything = db.Prepare("select 1 from sqlite_master;");
  return !db.Step(anything);
}

}  // namespace

class SqliteDataDb::LimitCheckTask : public Implements<IRunnable> {
 public:
  explicit LimitCheckTask(std::weak_ptr<SqliteDataDb> db) : db_(std::move(db)) {}

  result_t Run(void*) override {
    const std::shared_ptr<SqliteDataDb> db = db_.lock();
    return db ? db->FitInLimits() : sOk;
  }

 private:
  const std::weak_ptr<SqliteDataDb> db_;
};

SqliteDataDb::SqliteDataDb(IServiceLocator* locator, const ObjectsCacheSettings& settings)
    : tracer_(GetInterfaceOrThrow<ITracer>(locator)), settings_(settings), db_(tracer_.get()) {
  if (const result_t result = GetInterface(locator, timer_); Failed(result)) {
    ThrowCheckResultFailed(result);
  }
}

SqliteDataDb::~SqliteDataDb() { StopTimer(); }

result_t SqliteDataDb::Open() {
  const std::lock_guard lock(lock_);
  try {
    const result_t result = OpenOrCreate();
    if (Succeeded(result)) ScheduleLimitCheck(kCheckInterval);
    return result;
  } catch (const SqliteError& error) {
    Trace(tracer_, kTraceError) << kTurningOff << ":" << error.what();
    db_.Close();
    if (error.primary_code() == SQLITE_IOERR) {
      Trace(tracer_, kTraceError) << " Sqlite IO Error: " << error.code();
    }
    return TraceCurrentException(tracer_, nullptr);
  } catch (const std::exception&) {
    Trace(tracer_, kTraceError) << kTurningOff;
    db_.Close();
    return TraceCurrentException(tracer_, nullptr);
  }
}

result_t SqliteDataDb::OpenOrCreate() {
  const wstring_t& path = settings_.dbPath;
  const wstring_view_t folder = FolderOf(path);
  const result_t has_folder = folder.empty() ? sOk : filesystem::IsExists(folder);
  if (Failed(has_folder)) return has_folder;
  if (has_folder == sFalse) {
    Trace(tracer_, kTraceInfo) << folder << " not exists";
    if (const result_t result = filesystem::CreateDirectories(folder); Failed(result)) {
      Trace(tracer_, kTraceError) << "Cannot create folder for objects cache, error: "
                                  << ResultCodeWithText{result};
      return result;
    }
  }

  const result_t has_file = filesystem::IsExists(path);
  if (Failed(has_file)) return has_file;
  if (has_file == sFalse) {
    Trace(tracer_, kTraceInfo) << "Creating new objects cache database: " << path;
    CreateDatabase();
    return sOk;
  }
  Trace(tracer_, kTraceInfo) << "Opening existing objects cache database: " << path;
  try {
    OpenConnection();
    // Another cache may be making it just now, and a repair would take it from that one.
    if (IsBlank(db_)) FillDatabase();
  } catch (const SqliteError& error) {
    if (!error.NeedsRepair()) throw;
    Trace(tracer_, kTraceError) << "Cannot open db for objects cache, trying to repair:"
                                << error.what();
    if (!Repair(error)) ThrowCheckFailed();
  }
  return sOk;
}

void SqliteDataDb::OpenConnection() {
  NoteFile();
  try {
    db_.Open(settings_.dbPath, std::string(kConnectionSettings) + JournalSettings());
  } catch (const SqliteError& error) {
    db_.Close();
    Trace(tracer_, kTraceError) << "Failed to open connection: " << error.what();
    throw;
  }
}

void SqliteDataDb::CreateDatabase() {
  OpenConnection();
  FillDatabase();
}

// Without its tables the database is repaired at its first use. A table without its index would
// pass unnoticed, hence the transaction.
void SqliteDataDb::FillDatabase() {
  try {
    db_.Execute("begin transaction;");
    CreateTables(db_);
    db_.Execute("commit transaction;");
  } catch (const SqliteError&) {
    Trace(tracer_, kTraceError) << "Failed to create tables";
    Rollback();
  }
}

void SqliteDataDb::NoteFile() {
  (void)file_.Open(settings_.dbPath, platform::kShareAll, platform::kOpenExisting);
}

bool SqliteDataDb::Repair(const SqliteError& error) {
  if (db_.is_open()) NoteFile();  // it may have made the file
  db_.Close();
  const result_t look =
      error.LacksTable() ? eBasesCorrupted : sqlite_loader::LookAgain(settings_.dbPath, file_);
  const bool repaired = look == eBasesCorrupted ? RemoveFiles() : Succeeded(look);
  repaired ? CreateDatabase() : OpenConnection();
  return repaired;
}

bool SqliteDataDb::RemoveFiles() {
  const result_t result = sqlite_loader::RemoveDamaged(settings_.dbPath, file_, {}, kRepairWait);
  if (Failed(result)) {
    Trace(tracer_, kTraceWarning) << "Failed to remove database, error = "
                                  << ResultCodeWithText{result};
    return false;
  }
  Trace(tracer_, kTraceInfo) << "Database file removed: " << settings_.dbPath;
  return true;
}

void SqliteDataDb::AbandonConnection() {
  const std::lock_guard lock(lock_);
  db_.Abandon();
}

result_t SqliteDataDb::Run(const Work& work, WorkOptions options) {
  const std::lock_guard lock(lock_);
  if (!db_.is_open()) return eNotInitialized;
  try {
    if (options.transaction) db_.Execute("begin immediate transaction;");
    const result_t result = work(db_);
    if (options.transaction) Failed(result) ? Rollback() : db_.Execute("commit transaction;");
    if (options.reschedule && db_.Changes() != 0) ScheduleLimitCheck(kCheckDelayAfterChange);
    return result;
  } catch (const SqliteError& error) {
    if (options.transaction) Rollback();
    if (error.primary_code() == SQLITE_FULL) {
      Trace(tracer_, kTraceError) << "Disk or database is full";
      return eUnspecified;
    }
    if (!error.NeedsRepair()) throw;
    Trace(tracer_, kTraceWarning) << "Trying to repair cache after error: " << error.code();
    if (!Repair(error) || !options.retry) return eUnspecified;
    Trace(tracer_, kTraceInfo) << "Retrying transaction on fresh db";
    return Run(work, {.retry = false});
  } catch (...) {
    if (options.transaction) Rollback();
    throw;
  }
}

void SqliteDataDb::Rollback() {
  try {
    db_.Execute("rollback transaction;");
  } catch (const SqliteError&) {
    Trace(tracer_, kTraceError) << "Failed to rollback transaction";
  }
}

result_t SqliteDataDb::GetRecordsCount(std::uint64_t* count) {
  const auto work = [&](SqliteDb& db) {
    *count = CountRecords(db);
    return sOk;
  };
  return Run(work, {.transaction = false});
}

result_t SqliteDataDb::FitInLimits() {
  const std::lock_guard lock(lock_);
  check_due_.reset();
  return Guarded(tracer_, "Cannot vacuum db for objects cache", [&] {
    Trim();
    ScheduleLimitCheck(kCheckInterval);
  });
}

void SqliteDataDb::Trim() {
  const std::optional<std::uint64_t> threshold = AgeThreshold();
  // All in one transaction: of several processes that come to it at once, the others find the cache
  // within its limits.
  const auto work = [&](SqliteDb& db) {
    for (bool first = true;; first = false) {
      const std::uint64_t count = CountRecords(db);
      std::optional<std::uint64_t> excess = Excess(count);
      // A tenth of the others makes room for the next ones. Those that are left may be larger than
      // those that went: what is still too much goes too, but no more, so that an idle cache loses
      // nothing at its next check.
      if (excess && first) *excess += (count - *excess) / 10;
      Trace(tracer_, kTraceInfo) << "FitInLimits: daylimit: " << threshold.value_or(UINT64_MAX)
                                 << ", recordsLimit: " << excess.value_or(UINT32_MAX);
      ApplyLimits(db, excess, threshold);
      if (!excess) return sOk;
      if (db.Changes() == 0) throw SqliteError(SQLITE_CORRUPT, "the table lacks records");
    }
  };
  try {
    Run(work, {});
    if (db_.is_open()) db_.Execute(kFoldLog);
  } catch (const SqliteError& error) {
    if (!error.NeedsRepair()) throw;
    Trace(tracer_, kTraceError) << "Cannot vacuum db for objects cache, trying to repair: "
                                << error.what();
    if (!Repair(error)) ThrowCheckFailed();
  }
}

std::optional<std::uint64_t> SqliteDataDb::Excess(std::uint64_t count) {
  std::uint64_t excess = 0;
  if (settings_.recordsLimit && count > *settings_.recordsLimit) {
    excess = count - *settings_.recordsLimit;
  }
  if (settings_.sizeLimitMb && count != 0) {
    const std::uint64_t size = UsedSize(), limit = *settings_.sizeLimitMb * kBytesPerMb;
    const std::uint64_t average = std::max<std::uint64_t>(size / count, 1);
    if (size > limit) excess = std::clamp((size - limit) / average + 1, excess, count);
  }
  return excess == 0 ? std::nullopt : std::optional(excess);
}

// The room that deleted records have left doesn't count, nor does the log, which other processes
// may keep from shrinking: there is nothing in them to trim.
std::uint64_t SqliteDataDb::UsedSize() {
  safe_sqlite3::Statement size = db_.Prepare(
      "SELECT (page_count - freelist_count) * page_size"
      " FROM pragma_page_count, pragma_freelist_count, pragma_page_size;");
  return db_.Step(size) ? static_cast<std::uint64_t>(size.ColumnInt64(0)) : 0;
}

std::optional<std::uint64_t> SqliteDataDb::AgeThreshold() const {
  if (!settings_.dayLimit) return std::nullopt;
  constexpr std::uint64_t kTicksPerDay = kSecondsPerDay * kTicksPerSecond;
  const std::uint64_t now = datetime::Current().ticks;
  return *settings_.dayLimit > now / kTicksPerDay ? 0 : now - *settings_.dayLimit * kTicksPerDay;
}

// A check that waits is never put off: steady writing would do that for ever.
void SqliteDataDb::ScheduleLimitCheck(duration_t delay) {
  const std::uint64_t due = GetPerformanceCounter() + delay * (kTicksPerSecond / 1000);
  if (!timer_enabled_ || (check_due_ && *check_due_ <= due)) return;
  if (!task_) task_ = Object<LimitCheckTask>::New(weak_from_this());
  if (Succeeded(timer_->Set(task_.get(), delay))) check_due_ = due;
}

void SqliteDataDb::StopTimer() {
  ObjectPtr<IRunnable> task;
  {
    const std::lock_guard lock(lock_);
    timer_enabled_ = false;
    task.swap(task_);
  }
  // Not under the lock, which a running check needs. The timer doesn't wait for a task that gets
  // here itself, with the last reference.
  if (task) timer_->CancelAndWait(task.get());
}

}  // namespace oxu::object_cache
