// A connection whose failures are traced and raised, as the key-value storage reports them.
#pragma once

#include <string_view>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/tracer.h>

#include "sqlite_loader/connection.h"

namespace data_storage {

using namespace oxu;

inline constexpr char kTag[] = "kv_st\t";

class CheckedConnection {
 public:
  using Statement = safe_sqlite3::Statement;

  CheckedConnection() = default;
  // The tracer must outlive the connection. `settings` are those of Connection::OpenAndHold.
  CheckedConnection(ITracer* tracer, wstring_view_t path, int flags,
                    const char* settings = nullptr);

  safe_sqlite3::Connection& operator*() const { return *connection_; }
  safe_sqlite3::Connection* operator->() const { return connection_.get(); }

  // Raises SystemException for a fault, and InvalidResultException for any other failure.
  void Check(safe_sqlite3::SqliteFunctionResult result,
             SourcePosition at = SourcePosition::Here()) const {
    if (result != SQLITE_OK) [[unlikely]]
      Raise(result, nullptr, at);
  }

  Statement Prepare(std::string_view text, SourcePosition at = SourcePosition::Here()) const;
  // Whether there is a row.
  bool Step(Statement& statement, SourcePosition at = SourcePosition::Here()) const;
  void Execute(std::string_view text, SourcePosition at = SourcePosition::Here()) const;

 private:
  [[noreturn]] void Raise(safe_sqlite3::SqliteFunctionResult result, const char* failed_call,
                          SourcePosition at) const;

  ITracer* tracer_ = nullptr;
  safe_sqlite3::SqliteConnectionHolder connection_;
};

}  // namespace data_storage
