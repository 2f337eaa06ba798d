// A connection to the queues' database, and its transactions. Failures are raised as
// SqliteException, each with the text that the caller gives for its step.
#pragma once

#include <mutex>
#include <string_view>

#include "persistent_queue/sqlite_exception.h"
#include "sqlite_loader/connection.h"

namespace persistent_queue {

using safe_sqlite3::Statement;
using safe_sqlite3::StatementResetScope;

// Whoever uses it, or a statement of it, locks it.
class SqliteConnection : public std::mutex {
 public:
  SqliteConnection(ObjectPtr<ITracer> tracer, wstring_view_t path);

  Statement Prepare(std::string_view text, const char* failure,
                    SourcePosition at = SourcePosition::Here());
  // Whether there is a row.
  bool Step(Statement& statement, const char* failure, SourcePosition at = SourcePosition::Here());
  // A step that must give a row.
  void StepToRow(Statement& statement, const char* failure,
                 SourcePosition at = SourcePosition::Here());
  void Execute(std::string_view text, SourcePosition at = SourcePosition::Here());

  void Check(safe_sqlite3::SqliteFunctionResult result, const char* failure,
             SourcePosition at = SourcePosition::Here()) const {
    if (result != SQLITE_OK) [[unlikely]]
      Raise(result, failure, at);
  }

 private:
  friend class ScopedTransaction;

  // Prepares the statement at its first use.
  void Execute(Statement& statement, std::string_view text,
               SourcePosition at = SourcePosition::Here());
  [[noreturn]] void Raise(safe_sqlite3::SqliteFunctionResult result, const char* failure,
                          SourcePosition at) const;

  const ObjectPtr<ITracer> tracer_;
  const safe_sqlite3::SqliteConnectionHolder connection_;
  Statement begin_;
  Statement commit_;
  Statement rollback_;
};

// Holds the connection's lock and the database's write lock. Rolls back unless it is committed.
class ScopedTransaction {
 public:
  explicit ScopedTransaction(SqliteConnection& connection);
  ~ScopedTransaction();

  void Commit();

 private:
  SqliteConnection& connection_;
  const std::lock_guard<std::mutex> lock_;
  bool committed_ = false;
};

}  // namespace persistent_queue
