#include "persistent_queue/sqlite_factory.h"

#include <oxu/runtime/host_services.h>

#include "oxu/runtime/file/attributes.h"
#include "persistent_queue/queue_manager.h"
#include "persistent_queue/sqlite_queue.h"
#include "sqlite_loader/database_files.h"
#include "sqlite_loader/thread_io_priority_boost.h"

namespace persistent_queue {
namespace {

using sqlite_loader::FileSizeOrZero;
using sqlite_loader::WithSuffix;

constexpr char kPrepareSelectFailed[] = "Failed to prepare SELECT statement";
constexpr char kSelectFailed[] = "Failed to execute SELECT statement";
constexpr char kPrepareUpdateFailed[] = "Failed to prepare UPDATE statement";
constexpr char kUpdateFailed[] = "Failed to execute UPDATE statement";

// Makes all messages unread, and the recorded size true.
void PrepareQueue(SqliteConnection& db, const QueueName& name, std::int64_t recorded_size) {
  CreateQueueTable(db, name);
  Statement sum = db.Prepare("SELECT sum(length(data)), sum(isRead IS NOT 0) FROM " + name.table(),
                             kPrepareSelectFailed);
  db.StepToRow(sum, kSelectFailed);
  const std::int64_t size = sum.ColumnInt64(0);
  if (sum.ColumnInt64(1) != 0) {
    // With the trigger, SQLite would keep in memory a copy of each page that this changes.
    db.Execute("DROP TRIGGER \"" + name.text() + ".reverted\"");
    Statement unread = db.Prepare(
        "UPDATE " + name.table() + " SET isRead = 0 WHERE isRead IS NOT 0", kPrepareUpdateFailed);
    db.Step(unread, kUpdateFailed);
    CreateQueueTable(db, name);
  }
  if (size == recorded_size) return;

  Statement record =
      db.Prepare("UPDATE QueueInfoTable SET size = ? WHERE queueName = " + name.literal(),
                 kPrepareUpdateFailed);
  db.Check(record.Bind(1, size), "Failed to bind queue size to UPDATE statement");
  db.Step(record, kUpdateFailed);
}

// Answers the name under which the queue was registered first.
QueueName RegisterQueue(SqliteConnection& db, const QueueName& name) {
  Statement select =
      db.Prepare("SELECT queueName FROM QueueInfoTable WHERE queueName = " + name.literal() +
                     " COLLATE NOCASE ORDER BY queueName",
                 kPrepareSelectFailed);
  if (db.Step(select, kSelectFailed)) return *QueueName::From(select.ColumnText(0));
  Statement insert =
      db.Prepare("INSERT INTO QueueInfoTable (queueName, size) VALUES (" + name.literal() + ", 0)",
                 "Failed to prepare INSERT statement");
  db.Step(insert, "Failed to execute INSERT statement");
  return name;
}

void Require(result_t result, const char* failure, SourcePosition at = SourcePosition::Here()) {
  if (Failed(result)) throw SystemException(result, failure, at);
}

}  // namespace

SqliteFactory::SqliteFactory(IServiceLocator* locator) : ObjectBase(locator) {
  const result_t result =
      Dispatched(tracer(), "SqliteFactory.FinalConstruct", [&] { return FinalConstruct(); });
  if (Failed(result)) ThrowCheckResultFailed(result);
}

wstring_t SqliteFactory::GetDatabasePath(IServiceLocator* locator) {
  ObjectPtr<IEnvironment> environment;
  wstring_t path;
  if (Failed(GetInterface(locator, environment)) ||
      Failed(environment->Expand(u"%Data%/persistent_q.db", &path))) {
    return wstring_t(u"./persistent_q.db");
  }
  return path;
}

result_t SqliteFactory::FinalConstruct() {
  const data_storage::ThreadIoPriorityBoost boost(GetServiceLocator());
  path_ = GetDatabasePath(GetServiceLocator());
  if (filesystem::IsExists(path_) == sOk) {
    Trace(tracer(), kTraceInfo) << "Persistent queue: '" << path_ << "' exists; file size "
                                << FileSizeOrZero(path_) << " + "
                                << FileSizeOrZero(WithSuffix(path_, sqlite_loader::kWalSuffix));
  }
  constexpr int kAttempts = 5;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    platform::File file;
    (void)file.Open(path_, platform::kShareAll, platform::kOpenExisting);  // or it is created
    if (OpenDatabase()) return recreation_result_;
    main_connection_.reset();
    const result_t look = sqlite_loader::LookAgain(path_, file);
    if (look == sOk) continue;
    if (look != eBasesCorrupted) throw ResultCodeException(look, "Failed to read the database");
    SetDamagedFileAside(file);
    recreation_result_ = sDatabaseRecreated;
  }
  return eUnspecified;
}

bool SqliteFactory::OpenDatabase() {
  try {
    main_connection_ = std::make_shared<SqliteConnection>(ObjectPtr(tracer()), path_);
    if (!CheckIntegrity()) {
      Trace(tracer(), kTraceError) << "Integrity check FAILED. Database file was found corrupted";
      return false;
    }
    ScopedTransaction transaction(*main_connection_);
    main_connection_->Execute(
        "CREATE TABLE IF NOT EXISTS  QueueInfoTable (queueName TEXT PRIMARY KEY, size INTEGER);");
    for (const char* ids : {"\"last ids\"", "\"first unread\""}) {  // see CreateQueueTable
      main_connection_->Execute(std::string("CREATE TABLE IF NOT EXISTS ") + ids +
                                " (queueName TEXT PRIMARY KEY COLLATE NOCASE, id INTEGER)"
                                " WITHOUT ROWID");
    }
    PrepareQueues();
    transaction.Commit();
    return true;
  } catch (const SqliteException& error) {
    if (safe_sqlite3::MapSqliteResult({error.code()}) != eBasesCorrupted) throw;
    Trace(tracer(), kTraceError) << "Database file was found corrupted:" << error;
    return false;
  }
}

bool SqliteFactory::CheckIntegrity() {
  constexpr const char* kFailure = "Failed to execute PRAGMA quick_check statement";
  Trace(tracer(), kTraceInfo) << "Check database integrity";
  SqliteConnection& db = *main_connection_;
  Statement check =
      db.Prepare("PRAGMA quick_check", "Failed to prepare PRAGMA quick_check statement");
  if (!db.Step(check, kFailure)) {
    Trace(tracer(), kTraceError) << "Database integrity check returns no rows";
    return false;
  }
  const std::string_view verdict = check.ColumnText(0);
  db.Check(check.ColumnsResult(), kFailure);
  if (verdict != "ok") {
    Trace(tracer(), kTraceError) << "Database integrity check FAIL: " << verdict;
    return false;
  }
  if (db.Step(check, kFailure)) {
    Trace(tracer(), kTraceError) << "Database integrity check FAIL too many rows";
    return false;
  }
  Trace(tracer(), kTraceInfo) << "Check succeeded";
  return true;
}

void SqliteFactory::PrepareQueues() {
  SqliteConnection& db = *main_connection_;
  std::map<std::string, std::int64_t> sizes;
  Statement select = db.Prepare("SELECT queueName, size FROM QueueInfoTable", kPrepareSelectFailed);
  while (db.Step(select, kSelectFailed)) sizes.emplace(select.ColumnText(0), select.ColumnInt64(1));

  db.Execute("UPDATE \"first unread\" SET id = 0");
  for (const auto& [text, size] : sizes) {
    if (const std::optional<QueueName> name = QueueName::From(text)) {
      PrepareQueue(db, *name, size);
    } else {
      Trace(tracer(), kTraceInfo) << "invalid queue name: " << text;
    }
  }
}

// Moved with its log, not copied: that takes no space, and leaves no old log beside the new file.
void SqliteFactory::SetDamagedFileAside(const platform::File& file) {
  const result_t result = sqlite_loader::RemoveDamaged(path_, file, WithSuffix(path_, u".bak"),
                                                       safe_sqlite3::Connection::kLockWait);
  if (Failed(result)) throw ResultCodeException(result, "Failed to backup corrupted db");
  Trace(tracer(), kTraceInfo) << "Database file was copied to .bak";
}

template <class Role>
result_t SqliteFactory::CreateQueue(const string_t& prefix, const string_t& name,
                                    std::uint32_t size_limit, bool QueueEntry::*has_had,
                                    Role** out) {
  const std::optional<QueueName> full_name = QueueName::From(prefix, name);
  if (!full_name) return eInvalidArgument;

  const std::lock_guard lock(lock_);
  QueueEntry& entry = queues_[full_name->key()];
  if (!entry.connection) {
    entry.connection = std::make_shared<SqliteConnection>(ObjectPtr(tracer()), path_);
  }

  // Before the transaction, so that it dies after it: both lock the connection.
  ObjectPtr<SqliteQueue> queue;
  Require(
      Object<SqliteQueue>::CreateInstance(
          GetServiceLocator(), queue, ObjectPtr<IQueueFactory>(this), entry.connection, size_limit),
      "CreateInstance of SqliteQueue failed");
  ScopedTransaction transaction(*entry.connection);
  Require(queue->Init(RegisterQueue(*entry.connection, *full_name)), "Init of SqliteQueue failed");
  transaction.Commit();

  *out = queue.relinquish();
  return std::exchange(entry.*has_had, true) ? sOk : recreation_result_;
}

result_t SqliteFactory::CreateAckConsumer(const string_t& prefix, const string_t& name,
                                          IAckConsumer** out) {
  return Dispatched(tracer(), "CreateAckConsumer", [&] {
    return CreateQueue(prefix, name, 0, &QueueEntry::has_had_consumer, out);
  });
}

result_t SqliteFactory::CreateProducer(const string_t& prefix, const string_t& name,
                                       std::uint32_t size_limit, IProducer** out) {
  return Dispatched(tracer(), "CreateProducer", [&] {
    return CreateQueue(prefix, name, size_limit, &QueueEntry::has_had_producer, out);
  });
}

result_t SqliteFactory::CreateManager(const string_t& prefix, IQueueManager** out) {
  if (!IsValidQueueName(prefix)) return eInvalidArgument;
  return Dispatched(tracer(), "CreateManager", [&] {
    ObjectPtr<QueueManager> manager;
    Require(
        Object<QueueManager>::CreateInstance(
            GetServiceLocator(), manager, ObjectPtr<IQueueFactory>(this), main_connection_, prefix),
        "CreateInstance of QueueManager failed");
    *out = manager.relinquish();
  });
}

}  // namespace persistent_queue
