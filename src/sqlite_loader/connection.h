// Connections to SQLite databases, and their statements.
//
//   const SqliteConnectionHolder db = Connection::Open(path, SQLITE_OPEN_READONLY);
//   Check(db->opened());
//   Statement select;
//   Check(select.Prepare(db, "SELECT name FROM drives WHERE id = ?"));
//   const StatementResetScope use(select);
//   Check(select.Bind(1, id));
//   if (select.Step() == SQLITE_ROW) name = select.ColumnText(0);
//
// Operations answer SQLite's codes: each component has its own way to report them. They wait for
// locks, those of other processes as well as those of a shared cache, and a memory fault inside
// SQLite comes back as a code too. A connection with its statements serves one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/range.h>

#include "platform/errors/fault_guard.h"
#include "sqlite_loader/binding.h"
#include "sqlite_loader/open_files.h"

namespace oxu::safe_sqlite3 {

// Two results that SQLite never answers.
inline constexpr int kFault = 0x7FFF;
inline constexpr int kLockTimeout = 0x7FFE;  // a table stayed locked within the shared cache

struct SqliteFunctionResult {
  // Without what extended result codes add.
  int primary() const { return result & 0xFF; }
  bool operator==(int code) const { return result == code; }

  std::int32_t result = SQLITE_OK;
  std::uint32_t exception_code = 0;  // with kFault: the signal
};

class Connection;
// The connection is closed when its last holder and its last statement have gone.
using SqliteConnectionHolder = std::shared_ptr<Connection>;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  static constexpr std::u16string_view kInMemory = u":memory:";
  static constexpr duration_t kLockWait = 10'000;

  // With extended result codes. When opened() tells of a failure, the connection has only its
  // message to give. Raises ResultCodeException when SQLite can't be loaded or `path` is no path.
  static SqliteConnectionHolder Open(std::u16string_view path, int flags);
  // The same where others may be deleting or replacing the file just now. `settings` are statements
  // to begin with. If the database is then in write-ahead-log mode, as after "journal_mode = WAL",
  // the connection has a lock on the file from now on, and nobody is granted a DatabaseClaim.
  static SqliteConnectionHolder OpenAndHold(std::u16string_view path, int flags,
                                            std::string_view settings);
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;
  ~Connection();

  SqliteFunctionResult opened() const { return opened_; }
  // How long a statement waits for another process before it answers SQLITE_BUSY.
  void SetBusyTimeout(duration_t milliseconds) { busy_timeout_ = milliseconds; }
  // The connection will never be closed.
  void Abandon() { abandoned_ = true; }

  // Runs every statement of the text to its end.
  SqliteFunctionResult Execute(std::string_view text);
  // Runs one statement while nobody can delete or replace the file. SQLITE_READONLY_DBMOVED when
  // somebody has done so before.
  SqliteFunctionResult ExecuteInPlace(const char* statement);
  // Replaces the whole database with that of `source`.
  SqliteFunctionResult CopyFrom(Connection& source);
  SqliteFunctionResult FileControl(int operation, void* argument);
  // Whether the file has been deleted or replaced under the connection.
  bool HasMoved() const;

  // Of the last call that failed. Null after a fault.
  const char* ErrorMessage() const;
  int Changes() const;
  std::int64_t LastInsertRowid() const;
  bool InTransaction() const;
  // Whether its transaction has read or written something yet.
  bool HasSnapshot() const;

  // Guarded calls into SQLite: one that answers a result code, and one that answers a value, which
  // after a fault is zero or null.
  template <class Call>
  SqliteFunctionResult Run(Call call) const {
    int result = SQLITE_OK;
    const int fault = Guard([&] { result = call(); });
    return {fault ? kFault : result, static_cast<std::uint32_t>(fault)};
  }
  template <class Call>
  auto Ask(Call call) const {
    decltype(call()) value{};
    return Guard([&] { value = call(); }) ? decltype(value){} : value;
  }

 private:
  friend class Statement;

  Connection() = default;

  SqliteFunctionResult Hold(std::string_view settings);

  template <class Call>
  int Guard(const Call& call) const {
    if (const int earlier = file_->Fault()) return earlier;
    const int fault = platform::CatchFaults(call);
    if (fault) file_->fault = fault;
    return fault;
  }

  // Repeats `attempt` as long as it meets a lock that is worth waiting for.
  template <class Attempt>
  SqliteFunctionResult RunUnlocked(Attempt attempt);
  enum class Unlock { kWoken, kDeadlock, kTimeout };
  Unlock WaitForUnlock(duration_t milliseconds);

  sqlite3* handle_ = nullptr;
  std::shared_ptr<sqlite_loader::OpenFile> file_;
  SqliteFunctionResult opened_;
  duration_t busy_timeout_ = kLockWait;
  bool shares_cache_ = false;
  bool abandoned_ = false;
};

// A prepared statement, or none.
class Statement {
 public:
  Statement() = default;
  Statement(Statement&& other) noexcept { *this = std::move(other); }
  Statement& operator=(Statement&& other) noexcept {
    std::swap(connection_, other.connection_);
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Statement();

  explicit operator bool() const { return handle_ != nullptr; }

  // Compiles the first statement of the text in place of the one that was held; after a failure
  // none is. `rest` receives what follows it.
  SqliteFunctionResult Prepare(SqliteConnectionHolder connection, std::string_view text,
                               std::string_view* rest = nullptr);

  // Parameters count from 1. Bytes and texts are not copied: they stay until the bindings are
  // cleared. Empty ones are no NULL.
  SqliteFunctionResult Bind(int index, std::int64_t value);
  SqliteFunctionResult Bind(int index, byte_range_t bytes);
  SqliteFunctionResult Bind(int index, std::string_view text);

  // SQLITE_ROW, SQLITE_DONE or a failure.
  SqliteFunctionResult Step();
  // Steps over all rows.
  SqliteFunctionResult StepToEnd();
  SqliteFunctionResult Reset();
  SqliteFunctionResult ClearBindings();

  // Columns count from 0. Bytes and texts last until the next step or reset; NULL is empty.
  std::int64_t ColumnInt64(int column) const;
  double ColumnDouble(int column) const;
  byte_range_t ColumnBlob(int column) const;
  std::string_view ColumnText(int column) const;
  // kFault when what the columns answered was not read from the row.
  SqliteFunctionResult ColumnsResult() const;

 private:
  SqliteConnectionHolder connection_;
  sqlite3_stmt* handle_ = nullptr;
};

// One use of a statement: at its end the statement holds no lock and no parameter.
class StatementResetScope {
 public:
  explicit StatementResetScope(Statement& statement) : statement_(statement) {}
  StatementResetScope(const StatementResetScope&) = delete;
  StatementResetScope& operator=(const StatementResetScope&) = delete;
  ~StatementResetScope() {
    statement_.Reset();
    statement_.ClearBindings();
  }

  Statement& operator*() const { return statement_; }
  Statement* operator->() const { return &statement_; }

 private:
  Statement& statement_;
};

// eBasesCorrupted for a damaged or foreign file, eOutOfSpace for a full disk, else eUnspecified.
result_t MapSqliteResult(SqliteFunctionResult result);

}  // namespace oxu::safe_sqlite3
