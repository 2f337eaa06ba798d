// The connection of a cache, which raises its failures as SqliteError.
#pragma once

#include <stdexcept>
#include <string>

#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/tracer.h>

#include "sqlite_loader/connection.h"

namespace oxu::norvane::sqlite_wrappers {

class SqliteError : public std::runtime_error {
 public:
  SqliteError(int code, const char* message)
      : runtime_error(std::string("sqlite error: ") + (message ? message : "")), code_(code) {}

  int code() const { return code_; }
  int primary_code() const { return code_ & 0xFF; }

  // Whether the file lacks its table, or looks damaged.
  bool NeedsRepair() const {
    return LacksTable() || primary_code() == SQLITE_CORRUPT || primary_code() == SQLITE_NOTADB;
  }
  bool LacksTable() const { return primary_code() == SQLITE_ERROR; }

 private:
  int code_;
};

class SqliteDb {
 public:
  // The tracer must outlive the object.
  explicit SqliteDb(ITracer* tracer) : tracer_(tracer) {}
  SqliteDb(const SqliteDb&) = delete;
  SqliteDb& operator=(const SqliteDb&) = delete;
  ~SqliteDb();

  // `settings` are those of Connection::OpenAndHold.
  void Open(wstring_view_t path, const std::string& settings);
  void Close() { connection_.reset(); }
  // Lets go of the connection without closing it.
  void Abandon();
  bool is_open() const { return connection_ != nullptr; }

  void Execute(std::string_view text);

  // The parameters are not copied.
  template <class... Parameters>
  safe_sqlite3::Statement Prepare(std::string_view text, const Parameters&... parameters) {
    safe_sqlite3::Statement statement;
    Check(statement.Prepare(connection(), text));
    Bind(statement, parameters...);
    return statement;
  }
  template <class... Parameters>
  void Bind(safe_sqlite3::Statement& statement, const Parameters&... parameters) {
    [[maybe_unused]] int index = 0;
    (Check(statement.Bind(++index, parameters)), ...);
  }
  // Whether there is a row.
  bool Step(safe_sqlite3::Statement& statement);
  void Check(safe_sqlite3::SqliteFunctionResult result) const;

  int Changes() const { return connection()->Changes(); }

 private:
  const safe_sqlite3::SqliteConnectionHolder& connection() const;

  ITracer* const tracer_;
  safe_sqlite3::SqliteConnectionHolder connection_;
};

}  // namespace oxu::norvane::sqlite_wrappers
