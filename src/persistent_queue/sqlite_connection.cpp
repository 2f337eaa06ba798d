#include "persistent_queue/sqlite_connection.h"

namespace persistent_queue {

namespace {

constexpr char kSettings[] =
    "PRAGMA cache_size=128;"
    "PRAGMA synchronous = OFF;"
    "PRAGMA journal_mode = WAL;"
    "PRAGMA temp_store = MEMORY;";

}  // namespace

using safe_sqlite3::kLockTimeout;
using safe_sqlite3::SqliteFunctionResult;

SqliteConnection::SqliteConnection(ObjectPtr<ITracer> tracer, wstring_view_t path)
    : tracer_(std::move(tracer)),
      connection_(safe_sqlite3::Connection::OpenAndHold(
          path, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_SHAREDCACHE, kSettings)) {
  if (connection_->opened() != SQLITE_OK) {
    throw SqliteException("Failed to open DB", connection_->opened().result, "");
  }
  // Before it is due: without memory for it the transaction would go on, and keep others out.
  rollback_ = Prepare("ROLLBACK", "Failed to prepare non returning statement");
}

Statement SqliteConnection::Prepare(std::string_view text, const char* failure, SourcePosition at) {
  Statement statement;
  const SqliteFunctionResult result = statement.Prepare(connection_, text);
  if (result == kLockTimeout) Raise({SQLITE_LOCKED}, "SQLite prepare timeout", at);
  Check(result, failure, at);
  return statement;
}

bool SqliteConnection::Step(Statement& statement, const char* failure, SourcePosition at) {
  const SqliteFunctionResult result = statement.Step();
  if (result == kLockTimeout) Raise({SQLITE_LOCKED}, "SQLite step timeout", at);
  if (result != SQLITE_ROW && result != SQLITE_DONE) Raise(result, failure, at);
  return result == SQLITE_ROW;
}

void SqliteConnection::StepToRow(Statement& statement, const char* failure, SourcePosition at) {
  if (!Step(statement, failure, at)) Raise({SQLITE_DONE}, failure, at);
}

void SqliteConnection::Execute(std::string_view text, SourcePosition at) {
  Statement statement;
  Execute(statement, text, at);
}

void SqliteConnection::Execute(Statement& statement, std::string_view text, SourcePosition at) {
  if (!statement) statement = Prepare(text, "Failed to prepare non returning statement", at);
  const StatementResetScope use(statement);
  while (Step(statement, "Failed to execute non returning statement", at)) continue;
}

void SqliteConnection::Raise(SqliteFunctionResult result, const char* failure,
                             SourcePosition at) const {
  throw SqliteException(failure, result.result, connection_->ErrorMessage(), at);
}

ScopedTransaction::ScopedTransaction(SqliteConnection& connection)
    : connection_(connection), lock_(connection) {
  connection_.Execute(connection_.begin_, "BEGIN IMMEDIATE");
}

void ScopedTransaction::Commit() {
  connection_.Execute(connection_.commit_, "COMMIT");
  committed_ = true;
}

ScopedTransaction::~ScopedTransaction() {
  if (committed_) return;
  try {
    connection_.Execute(connection_.rollback_, "ROLLBACK");
  } catch (const std::exception& error) {
    Trace(connection_.tracer_, kTraceInfo)
        << LinePrefix{SourcePosition::Here()}
        << "ScopedTransaction::~ScopedTransaction() Rollback failed: " << error;
  }
}

}  // namespace persistent_queue
