#include "sqlite_loader/connection.h"

#include <algorithm>
#include <climits>
#include <mutex>
#include <span>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/time/clock.h"
#include "platform/files/path.h"
#include "platform/threads/event.h"
#include "platform/threads/thread.h"

namespace oxu::safe_sqlite3 {
namespace {

namespace lib = sqlite_loader;

constexpr duration_t kLongestBusyPause = 8;

// SQLite takes a name that begins with "file:" for a URI.
std::string NameForSqlite(std::u16string_view path) {
  std::string name;
  if (const platform::Error error = platform::NativePath(path, &name)) {
    ThrowCheckResultFailed(Win32ErrorToResult(error));
  }
  return name.starts_with("file:") ? "./" + name : name;
}

struct UnlockWaiter {
  lib::OpenFile& file;
  platform::Event unlocked{platform::Event::kManualReset};
};

// Runs inside SQLite, on the thread that has ended the lock.
void OnUnlock(void** waiters, int count) {
  for (void* entry : std::span(waiters, static_cast<std::size_t>(count))) {
    auto& waiter = *static_cast<UnlockWaiter*>(entry);
    ++waiter.file.woken;
    waiter.unlocked.Set();
  }
}

}  // namespace

SqliteConnectionHolder Connection::Open(std::u16string_view path, int flags) {
  lib::Load();
  const std::string name = NameForSqlite(path);
  const std::u16string_view file = path == kInMemory ? std::u16string_view() : path;
  const SqliteConnectionHolder self(new Connection);
  self->shares_cache_ = flags & SQLITE_OPEN_SHAREDCACHE;

  lib::OpenFiles& files = lib::OpenFiles::Instance();
  std::unique_lock lock(files);
  self->file_ = files.Enter(file);
  // Opening may wait for the file's other connections. Only a file that is still to be created, and
  // so has none, is not safe by its entry yet.
  const bool entered = files.Find(file) != nullptr;
  if (entered) lock.unlock();
  self->opened_ = self->Run([&] {
    const int result = lib::sqlite3_open_v2(name.c_str(), &self->handle_, flags, nullptr);
    if (!self->handle_) return result;
    if (result != SQLITE_OK) return lib::sqlite3_extended_errcode(self->handle_);
    lib::sqlite3_extended_result_codes(self->handle_, 1);
    return SQLITE_OK;
  });
  // A shared cache is found by the path. When somebody else has deleted or replaced the file under
  // its connections, a new one would join them, and all that it stores would go with them.
  if (self->opened_ == SQLITE_OK && self->shares_cache_ && self->HasMoved()) {
    self->opened_ = {SQLITE_READONLY_DBMOVED};
  }
  if (!entered && self->opened_ == SQLITE_OK) self->file_ = files.Enter(file);
  return self;
}

SqliteConnectionHolder Connection::OpenAndHold(std::u16string_view path, int flags,
                                               std::string_view settings) {
  constexpr int kAttempts = 200;
  for (int attempt = 1;; ++attempt) {
    SqliteConnectionHolder self = Open(path, flags);
    if (self->opened_ == SQLITE_OK) self->opened_ = self->Hold(settings);
    if (self->opened_ != SQLITE_READONLY_DBMOVED || attempt == kAttempts) return self;
    self.reset();  // or other threads would join it in the shared cache, and keep each other there
    platform::SleepFor(1);
  }
}

// SQLite opens the log with the first statement that finds the database in that mode, and keeps the
// file locked as long as the log is open. Before that it locks the file only while a statement
// runs. When the file is deleted or replaced between two of them, the next one would take the log
// of another file for its own. So each begins with the lock, and a look at the name.
SqliteFunctionResult Connection::Hold(std::string_view settings) {
  const std::lock_guard lock(file_->opening);
  const bool wants_log = settings.find("= WAL") != settings.npos;
  // Only reads the schema. The others would do so first, and lose the lock by it.
  SqliteFunctionResult result = ExecuteInPlace("PRAGMA cache_size");
  while (result == SQLITE_OK && !settings.empty()) {
    const std::string statement(settings.substr(0, settings.find(';')));
    settings.remove_prefix(std::min(statement.size() + 1, settings.size()));
    result = ExecuteInPlace(statement.c_str());
  }
  if (result != SQLITE_OK) return result;
  result = ExecuteInPlace("PRAGMA schema_version");  // opens the log, if the last one has made it
  if (result != SQLITE_OK || !wants_log) return result;
  // Another process may have taken the database out of that mode in between.
  int lock_level = SQLITE_LOCK_NONE;
  result = FileControl(SQLITE_FCNTL_LOCKSTATE, &lock_level);
  if (result != SQLITE_OK || lock_level != SQLITE_LOCK_NONE) return result;
  return {SQLITE_READONLY_DBMOVED};  // or it may be at any time
}

SqliteFunctionResult Connection::ExecuteInPlace(const char* statement) {
  return RunUnlocked([&] {
    sqlite3_file* file = nullptr;
    int moved = 0;
    int code = lib::sqlite3_file_control(handle_, nullptr, SQLITE_FCNTL_FILE_POINTER, &file);
    if (code == SQLITE_OK) code = file->pMethods->xLock(file, SQLITE_LOCK_SHARED);
    if (code != SQLITE_OK) return code;
    lib::sqlite3_file_control(handle_, nullptr, SQLITE_FCNTL_HAS_MOVED, &moved);
    if (moved) return SQLITE_READONLY_DBMOVED;
    return lib::sqlite3_exec(handle_, statement, nullptr, nullptr, nullptr);
  });
}

bool Connection::HasMoved() const {
  int moved = 0;
  Run([&] { return lib::sqlite3_file_control(handle_, nullptr, SQLITE_FCNTL_HAS_MOVED, &moved); });
  return moved != 0;
}

Connection::~Connection() {
  if (!handle_) return;
  if (abandoned_ || Run([&] { return lib::sqlite3_close(handle_); }) != SQLITE_OK) {
    lib::OpenFiles::Instance().Abandon(std::move(file_), handle_);
  }
}

// SQLite's own busy handler would sleep with the shared cache locked, so that all connections to
// the file waited one after the other, and some statements never call it. Hence the pauses here.
template <class Attempt>
SqliteFunctionResult Connection::RunUnlocked(Attempt attempt) {
  // Those who have waited go first: a thread that writes without a pause would have the lock again
  // before they are awake, every time.
  while (const int woken = shares_cache_ ? file_->woken.load() : 0) file_->woken.wait(woken);

  SqliteFunctionResult result = Run(attempt);
  if (result.primary() != SQLITE_BUSY && result.primary() != SQLITE_LOCKED) return result;

  const Stopwatch stopwatch;
  for (duration_t pause = 1;;) {
    const std::uint64_t waited = stopwatch.ElapsedMilliseconds();
    // No wait makes this connection's own snapshot the newest one again. That of another reader of
    // the shared cache ends with its transaction.
    if (result.primary() == SQLITE_BUSY && (result != SQLITE_BUSY_SNAPSHOT || !HasSnapshot())) {
      if (waited >= busy_timeout_) return result;
      platform::SleepFor(pause);
      pause = std::min(pause * 2, kLongestBusyPause);
      result = Run(attempt);
    } else if (result == SQLITE_LOCKED_SHAREDCACHE) {
      if (waited >= kLockWait) return {kLockTimeout};
      const Unlock unlock = WaitForUnlock(kLockWait - static_cast<duration_t>(waited));
      if (unlock == Unlock::kDeadlock) return result;
      if (unlock == Unlock::kTimeout) return {kLockTimeout};
      result = Run(attempt);
      if (--file_->woken == 0) file_->woken.notify_all();
    } else {
      return result;
    }
  }
}

Connection::Unlock Connection::WaitForUnlock(duration_t milliseconds) {
  UnlockWaiter waiter{*file_};
  if (Run([&] { return lib::sqlite3_unlock_notify(handle_, OnUnlock, &waiter); }) != SQLITE_OK) {
    return Unlock::kDeadlock;
  }
  waiter.unlocked.Wait(milliseconds);
  // Also waits for the end of a callback that is under way. Not through Run: even after another
  // connection's fault, SQLite must not keep the waiter's address.
  platform::CatchFaults([&] { lib::sqlite3_unlock_notify(handle_, nullptr, nullptr); });
  return waiter.unlocked.Wait(0) ? Unlock::kWoken : Unlock::kTimeout;
}

SqliteFunctionResult Connection::Execute(std::string_view text) {
  while (!text.empty()) {
    Statement statement;
    SqliteFunctionResult result = statement.Prepare(shared_from_this(), text, &text);
    if (result != SQLITE_OK) return result;
    if (!statement) break;  // only blanks were left
    if (result = statement.StepToEnd(); result != SQLITE_DONE) return result;
  }
  return {};
}

SqliteFunctionResult Connection::CopyFrom(Connection& source) {
  sqlite3_backup* const backup =
      Ask([&] { return lib::sqlite3_backup_init(handle_, "main", source.handle_, "main"); });
  if (!backup) {
    const SqliteFunctionResult error = Run([&] { return lib::sqlite3_errcode(handle_); });
    return error == SQLITE_OK ? SqliteFunctionResult{SQLITE_ERROR} : error;
  }
  const SqliteFunctionResult result =
      RunUnlocked([&] { return lib::sqlite3_backup_step(backup, -1); });
  if (result == kFault) source.file_->fault = file_->fault.load();
  Run([&] { return lib::sqlite3_backup_finish(backup); });
  return result == SQLITE_DONE ? SqliteFunctionResult{} : result;
}

SqliteFunctionResult Connection::FileControl(int operation, void* argument) {
  return Run([&] { return lib::sqlite3_file_control(handle_, nullptr, operation, argument); });
}

const char* Connection::ErrorMessage() const {
  return Ask([&] { return lib::sqlite3_errmsg(handle_); });
}

int Connection::Changes() const {
  return Ask([&] { return lib::sqlite3_changes(handle_); });
}

std::int64_t Connection::LastInsertRowid() const {
  return Ask([&] { return lib::sqlite3_last_insert_rowid(handle_); });
}

bool Connection::InTransaction() const {
  return Ask([&] { return lib::sqlite3_get_autocommit(handle_) == 0; });
}

bool Connection::HasSnapshot() const {
  return Ask([&] { return lib::sqlite3_txn_state(handle_, nullptr) != SQLITE_TXN_NONE; });
}

Statement::~Statement() {
  if (handle_) connection_->Run([&] { return lib::sqlite3_finalize(handle_); });
}

SqliteFunctionResult Statement::Prepare(SqliteConnectionHolder connection, std::string_view text,
                                        std::string_view* rest) {
  *this = Statement();
  connection_ = std::move(connection);
  if (text.size() > INT_MAX) return {SQLITE_TOOBIG};
  const char* const end = text.data() + text.size();
  const char* tail = end;
  const SqliteFunctionResult result = connection_->RunUnlocked([&] {
    return lib::sqlite3_prepare_v2(connection_->handle_, text.data(), static_cast<int>(text.size()),
                                   &handle_, &tail);
  });
  if (rest && result == SQLITE_OK) *rest = {tail, end};
  return result;
}

SqliteFunctionResult Statement::Bind(int index, std::int64_t value) {
  return connection_->Run([&] { return lib::sqlite3_bind_int64(handle_, index, value); });
}

SqliteFunctionResult Statement::Bind(int index, byte_range_t bytes) {
  if (bytes.size() > INT_MAX) return {SQLITE_TOOBIG};
  return connection_->Run([&] {
    const void* const data = bytes.empty() ? static_cast<const void*>("") : bytes.data();
    return lib::sqlite3_bind_blob(handle_, index, data, static_cast<int>(bytes.size()),
                                  SQLITE_STATIC);
  });
}

SqliteFunctionResult Statement::Bind(int index, std::string_view text) {
  if (text.size() > INT_MAX) return {SQLITE_TOOBIG};
  return connection_->Run([&] {
    return lib::sqlite3_bind_text(handle_, index, text.empty() ? "" : text.data(),
                                  static_cast<int>(text.size()), SQLITE_STATIC);
  });
}

// A statement that has met a lock starts over by itself.
SqliteFunctionResult Statement::Step() {
  if (!lib::CanReadResults()) return {SQLITE_MISUSE};
  return connection_->RunUnlocked([&] { return lib::sqlite3_step(handle_); });
}

SqliteFunctionResult Statement::StepToEnd() {
  SqliteFunctionResult result = Step();
  while (result == SQLITE_ROW) result = Step();
  return result;
}

SqliteFunctionResult Statement::Reset() {
  return connection_->Run([&] { return lib::sqlite3_reset(handle_); });
}

SqliteFunctionResult Statement::ClearBindings() {
  return connection_->Run([&] { return lib::sqlite3_clear_bindings(handle_); });
}

std::int64_t Statement::ColumnInt64(int column) const {
  return connection_->Ask([&] { return lib::sqlite3_column_int64(handle_, column); });
}

double Statement::ColumnDouble(int column) const {
  return connection_->Ask([&] { return lib::sqlite3_column_double(handle_, column); });
}

byte_range_t Statement::ColumnBlob(int column) const {
  return connection_->Ask([&] {
    const auto* data = static_cast<const std::uint8_t*>(lib::sqlite3_column_blob(handle_, column));
    return data ? byte_range_t(data, data + lib::sqlite3_column_bytes(handle_, column))
                : byte_range_t();
  });
}

std::string_view Statement::ColumnText(int column) const {
  return connection_->Ask([&] {
    const auto* text = reinterpret_cast<const char*>(lib::sqlite3_column_text(handle_, column));
    return text ? std::string_view(text, text + lib::sqlite3_column_bytes(handle_, column))
                : std::string_view();
  });
}

SqliteFunctionResult Statement::ColumnsResult() const {
  const int fault = connection_->file_->Fault();
  return {fault ? kFault : SQLITE_OK, static_cast<std::uint32_t>(fault)};
}

result_t MapSqliteResult(SqliteFunctionResult result) {
  switch (result.primary()) {
    case SQLITE_OK:
      return sOk;
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
      return eBasesCorrupted;
    case SQLITE_FULL:
      return eOutOfSpace;
  }
  return eUnspecified;
}

}  // namespace oxu::safe_sqlite3
