/*
 * Wraps an SQLite connection so that a bad result code becomes an exception, in most cases with a
 * trace line. Prepare, Step and Execute hand the connection's results to Check or Raise, and Raise
 * chooses the exception by the kind of failure. The source position travels along as a parameter,
 * so that the exception can point to the caller.
 */
#include "key_value_storage/checked_connection.h"

#include "oxu/runtime/trace/trace_stream.h"

namespace data_storage {

using safe_sqlite3::SqliteFunctionResult;

CheckedConnection::CheckedConnection(ITracer* tracer, wstring_view_t path, int flags,
                                     const char* settings)
    : tracer_(tracer),
      connection_(settings ? safe_sqlite3::Connection::OpenAndHold(path, flags, settings)
                           : safe_sqlite3::Connection::Open(path, flags)) {
  const SqliteFunctionResult result = connection_->opened();
  // The path is traced here because Raise, which Check calls next, does not know it.
  if (result != SQLITE_OK) {
    Trace(tracer_, kTraceError) << kTag << "Failed to open DB: " << path << "; SQLite returned "
                                << result.result;
  }
  Check(result);
}

CheckedConnection::Statement CheckedConnection::Prepare(std::string_view text,
                                                        SourcePosition at) const {
  Statement statement;
  const SqliteFunctionResult result = statement.Prepare(connection_, text);
  if (result != SQLITE_OK) Raise(result, "sqlite3_prepare_v2 failed", at);
  return statement;
}

bool CheckedConnection::Step(Statement& statement, SourcePosition at) const {
  const SqliteFunctionResult result = statement.Step();
  // SQLITE_DONE is no failure: a statement that has no row, or no more of them, ends with it.
  if (result != SQLITE_ROW && result != SQLITE_DONE) Raise(result, nullptr, at);
  return result == SQLITE_ROW;
}

void CheckedConnection::Execute(std::string_view text, SourcePosition at) const {
  Check(connection_->Execute(text), at);
}

void CheckedConnection::Raise(SqliteFunctionResult result, const char* failed_call,
                              SourcePosition at) const {
  // A timeout is not traced, and its exception carries a fixed text in place of SQLite's message.
  if (result == safe_sqlite3::kLockTimeout) {
    throw InvalidResultException(eUnexpected, "SQLite step timeout", at);
  }
  const char* const message = connection_->ErrorMessage();
  const char* const call = failed_call ? failed_call : "";
  if (result == safe_sqlite3::kFault) {
    Trace(tracer_, kTraceError) << kTag << "Exception in SQLite: " << call
                                << (failed_call ? "; " : "") << "Exception code "
                                << result.exception_code << ", " << message;
    throw SystemException(eUnspecified, string_view_t(message), at);
  }
  // With a result of 1, a failed Prepare is traced as "SQLite error: sqlite3_prepare_v2 failed;
  // returned 1, " and the message, a failed Step as "SQLite error: 1, " and the message.
  Trace(tracer_, kTraceError) << kTag << "SQLite error: " << call
                              << (failed_call ? "; returned " : "") << result.result << ", "
                              << message;
  throw InvalidResultException(MapSqliteResult(result), string_view_t(message), at);
}

}  // namespace data_storage
