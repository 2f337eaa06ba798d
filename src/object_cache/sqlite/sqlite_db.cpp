#include "object_cache/sqlite/sqlite_db.h"

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::norvane::sqlite_wrappers {

SqliteDb::~SqliteDb() {
  const void* const address = connection_.get();
  Trace(tracer_, kTraceInfo) << "SqliteDb destructing: " << address;
  Close();
  Trace(tracer_, kTraceInfo) << "SqliteDb destructed: " << address;
}

void SqliteDb::Open(wstring_view_t path, const std::string& settings) {
  Trace(tracer_, kTraceInfo) << "SqliteDb created: " << path;
  connection_ = safe_sqlite3::Connection::OpenAndHold(
      path, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, settings);
  Check(connection_->opened());
  Trace(tracer_, kTraceInfo) << "SqliteDb constructed: "
                             << static_cast<const void*>(connection_.get());
}

void SqliteDb::Abandon() {
  if (connection_) connection_->Abandon();
  Close();
}

void SqliteDb::Execute(std::string_view text) { Check(connection()->Execute(text)); }

bool SqliteDb::Step(safe_sqlite3::Statement& statement) {
  const safe_sqlite3::SqliteFunctionResult result = statement.Step();
  if (result != SQLITE_ROW && result != SQLITE_DONE) Check(result);
  return result == SQLITE_ROW;
}

void SqliteDb::Check(safe_sqlite3::SqliteFunctionResult result) const {
  if (result != SQLITE_OK) throw SqliteError(result.result, connection()->ErrorMessage());
}

const safe_sqlite3::SqliteConnectionHolder& SqliteDb::connection() const {
  if (!connection_) throw std::logic_error("already closed");
  return connection_;
}

}  // namespace oxu::norvane::sqlite_wrappers
