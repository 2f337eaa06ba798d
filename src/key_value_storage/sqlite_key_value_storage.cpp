/*
 * Stores key and value blobs as rows of one SQLite table and finds them by id, or by a hash of the
 * key together with the key itself. Reads and writes of entries run inside Operation, or Change if
 * they write, which hold the lock and turn exceptions into result codes; within them Select and
 * Run execute the prepared statements. Init or InitInMemory must come first, since there is no
 * open connection until then. The caller's transaction is known both to in_transaction_ and to
 * SQLite, and one that only the flag still knows of has been lost.
 */
#include "key_value_storage/sqlite_key_value_storage.h"

#include <mutex>

#include "key_value_storage/sqlite_key_value_storage_enumerator.h"
#include "sqlite_loader/thread_io_priority_boost.h"

namespace data_storage {
namespace {

using safe_sqlite3::Statement;

// The schema's texts are kept in the file, tabs and all.
constexpr char kCreateTable[] =
    "\t\tCREATE TABLE IF NOT EXISTS storage (\t\t\tid INTEGER PRIMARY KEY ASC,\t\t\tkeyhash "
    "INTEGER,\t\t\tkeylob BLOB,\t\t\tvaluelob BLOB)\t";
// The index is not unique, because different keys may share a hash. The queries by key therefore
// compare keylob as well.
constexpr char kCreateIndex[] = "CREATE INDEX IF NOT EXISTS storage_key ON storage (keyhash ASC)";
constexpr char kSettings[] =
    "\t\tPRAGMA JOURNAL_MODE = WAL;\t\tPRAGMA CACHE_SIZE = 128;\t\tPRAGMA SYNCHRONOUS = FULL;\t";

// In the order of SqliteKeyValueStorage::Query.
constexpr std::string_view kQueries[] = {
    "INSERT INTO storage (keyhash, keylob, valuelob) VALUES (?001, ?002, ?003)",
    "UPDATE storage SET valuelob = ?003 WHERE keyhash = ?001 AND keylob = ?002",
    "UPDATE storage SET valuelob = ?002 WHERE rowid = ?001",
    "SELECT rowid, valuelob FROM storage WHERE keyhash = ?001 AND keylob = ?002",
    "SELECT keylob, valuelob FROM storage WHERE rowid = ?001",
    "DELETE FROM storage WHERE keyhash = ?001 AND keylob = ?002",
    "DELETE FROM storage WHERE rowid = ?001",
    "SELECT keylob FROM storage WHERE rowid = ?001",
    "SELECT valuelob FROM storage WHERE rowid = ?001",
    "SELECT rowid FROM storage WHERE rowid > ?001 ORDER BY rowid LIMIT 1",
    "BEGIN TRANSACTION",
    "BEGIN IMMEDIATE TRANSACTION",
    "COMMIT TRANSACTION",
    "ROLLBACK TRANSACTION",
};

// A file leaves WAL mode only when nobody else has it open, which may be never.
constexpr duration_t kLeaveWalWait = 200;

// Stored in the files.
std::uint32_t KeyHash(oxu::byte_range_t key) {
  // The sum wraps at 32 bits and is then XORed into the hash: an empty key gives 0, and the single
  // byte 0x01 gives 0x9E3779BA. Any change to the formula would make the entries of existing files
  // impossible to find by key.
  std::uint32_t hash = 0;
  for (const std::uint8_t byte : key) hash ^= byte + 0x9E3779B9 + (hash << 6) + (hash >> 2);
  return hash;
}

void Assign(Buffer* out, oxu::byte_range_t bytes) {
  out->clear();
  out->append(bytes.begin(), bytes.end());
}

CheckFailureLocation FailedCheck(const char* expression,
                                 SourcePosition at = SourcePosition::Here()) {
  return {at.file, at.line, expression, "bool"};
}

}  // namespace

// What the lines about a storage end with.
struct SqliteKeyValueStorage::Suffix {
  const SqliteKeyValueStorage* storage;
  bool with_flag = true;

  void Write(TraceStream& line) const {
    line << " (" << static_cast<const void*>(storage);
    if (with_flag) line << "/" << int{storage->in_transaction_};
    line << ")";
  }
  friend TraceStream& operator<<(TraceStream& line, const Suffix& suffix) {
    suffix.Write(line);
    return line;
  }
};

// Makes one step of looking for a key and inserting it: nothing in the schema keeps another
// connection from inserting it in between. Within the caller's transaction they are one anyway.
class SqliteKeyValueStorage::WriteTransaction {
 public:
  // SQLite does not nest BEGIN, so a transaction is opened only if none is running, and only one
  // opened here is committed or rolled back here. IMMEDIATE takes the write lock at once, before
  // the lookup, so that no other writer can get in between the lookup and the insertion.
  explicit WriteTransaction(SqliteKeyValueStorage& storage)
      : storage_(storage), open_(!storage.db_->InTransaction()) {
    if (open_) storage_.Run(kBeginImmediate);
  }
  WriteTransaction(const WriteTransaction&) = delete;
  WriteTransaction& operator=(const WriteTransaction&) = delete;
  ~WriteTransaction() {
    // After some failures SQLite has rolled back by itself.
    if (open_ && storage_.db_->InTransaction()) {
      // An exception must not leave a destructor, least of all while another one is unwinding the
      // stack.
      Guarded(storage_.tracer(), kTag, [&] { storage_.Run(kRollback); });
    }
  }

  void Commit() {
    if (open_) storage_.Run(kCommit);
    // Cleared only after COMMIT has succeeded. If it throws, the destructor still sees an open
    // transaction and rolls it back.
    open_ = false;
  }

 private:
  SqliteKeyValueStorage& storage_;
  bool open_;
};

template <class Body>
result_t SqliteKeyValueStorage::Operation(Body body) {
  return Guarded(tracer(), kTag, [&] {
    const ThreadIoPriorityBoost boost(GetServiceLocator());
    // Compact and CommitTransaction get here with lock_ already held, so it must be a lock that
    // its owner can take again. The boost is declared before the lock and so lasts until the lock
    // is released.
    const std::lock_guard lock(lock_);
    return body();
  });
}

template <class Body>
result_t SqliteKeyValueStorage::Change(Body body) {
  return Operation([&] {
    // Checked under the lock, before the body touches the database. Reads go through Operation
    // directly and are still answered after a loss.
    if (IsTransactionLost()) throw InvalidResultException(eInvalidState, "Transaction was lost");
    return body();
  });
}

// A full disk or an I/O error may make SQLite roll the caller's transaction back. Changes after
// that would each be committed at once, and stay without the earlier ones.
bool SqliteKeyValueStorage::IsTransactionLost() const {
  return in_transaction_ && !db_->InTransaction();
}

template <class Read, class... Parameters>
bool SqliteKeyValueStorage::Select(Query query, Read read, const Parameters&... parameters) {
  static_assert(std::size(kQueries) == kQueryCount);
  Statement& statement = statements_[query];
  if (!statement) statement = db_.Prepare(kQueries[query]);
  // SQLite does not bind parameters to a statement that was stepped and not reset, and a statement
  // left on a row keeps its read transaction open. The columns are valid only until the reset, so
  // `read` has to copy what it needs.
  const safe_sqlite3::StatementResetScope use(statement);
  // The fold binds the parameters from left to right, numbered from 1: Run(kUpdateById, id, value)
  // binds id to ?001 and value to ?002. The order of the arguments must match the query's text.
  // Without parameters the index stays unused.
  [[maybe_unused]] int index = 0;
  (db_.Check(statement.Bind(++index, parameters)), ...);
  if (!db_.Step(statement)) return false;
  read(statement);
  // SQLite's column calls return no error code, so a failure such as lack of memory shows only
  // afterwards. By then `read` may already have written to the caller's variables.
  db_.Check(statement.ColumnsResult());
  return true;
}

template <class... Parameters>
void SqliteKeyValueStorage::Run(Query query, const Parameters&... parameters) {
  const auto no_rows = [](Statement&) {};
  Select(query, no_rows, parameters...);
}

void SqliteKeyValueStorage::Init(const wstring_t& path, bool persistent_wal) {
  db_ = {tracer(), path, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_SHAREDCACHE,
         kSettings};
  // In one transaction, so that no other connection finds the table without its index. For a file
  // that has both, the two statements change nothing.
  db_.Execute(kQueries[kBegin]);
  db_.Execute(kCreateTable);
  db_.Execute(kCreateIndex);
  db_.Execute(kQueries[kCommit]);
  // Before it is due: without memory for it the transaction would go on, and end with the storage.
  statements_[kRollback] = db_.Prepare(kQueries[kRollback]);
  if (persistent_wal) {
    // With this setting SQLite leaves the log file in place when the last connection closes.
    int on = 1;
    db_.Check(db_->FileControl(SQLITE_FCNTL_PERSIST_WAL, &on));
  }
  name_ = path;
  Trace(tracer(), kTraceInfo) << kTag << "Init storage: " << name_
                              << (persistent_wal ? " with persistent wal" : "")
                              << Suffix{this, false};
}

void SqliteKeyValueStorage::InitInMemory(const wstring_t& base_path) {
  // Only an attempt: if the base cannot be switched out of WAL mode, the result is dropped and the
  // read-only opening below is tried all the same.
  if (!GetReadOnlyMode(tracer(), base_path)) {
    Guarded(tracer(), kTag, [&] { SetReadOnlyMode(tracer(), base_path, true); });
  }
  const CheckedConnection base(tracer(), base_path, SQLITE_OPEN_READONLY, "");
  db_ = {tracer(), safe_sqlite3::Connection::kInMemory, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE};
  // The copy is complete before `base` closes, and later changes stay in memory and do not reach
  // the base file.
  db_.Check(db_->CopyFrom(*base));
  Trace(tracer(), kTraceInfo) << kTag << "Init storage based on: " << base_path
                              << Suffix{this, false};
}

void SqliteKeyValueStorage::SetReadOnlyMode(ITracer* tracer, const wstring_t& path,
                                            bool read_only) {
  for (;;) {
    const CheckedConnection db(tracer, path, SQLITE_OPEN_READWRITE,
                               read_only ? "" : "PRAGMA JOURNAL_MODE = WAL");
    if (!read_only) return;
    db->SetBusyTimeout(kLeaveWalWait);
    const auto result = db->ExecuteInPlace("PRAGMA JOURNAL_MODE = DELETE");
    // SQLITE_READONLY_DBMOVED means that the file was moved or replaced after it had been opened,
    // so the loop opens whatever is at the path now. Any other failure is raised by Check, and
    // success returns.
    if (result != SQLITE_READONLY_DBMOVED) return db.Check(result);
  }
}

bool SqliteKeyValueStorage::GetReadOnlyMode(ITracer* tracer, const wstring_t& path) {
  const CheckedConnection db(tracer, path, SQLITE_OPEN_READONLY, "");
  Statement statement = db.Prepare("PRAGMA JOURNAL_MODE");
  if (!db.Step(statement)) throw InvalidResultException(eUnexpected, "Step(statement.get())");
  const std::string_view mode = statement.ColumnText(0);
  if (mode == "DELETE" || mode == "delete") return true;
  if (mode == "WAL" || mode == "wal") return false;
  // SQLite has further journal modes, such as TRUNCATE and MEMORY. They count as neither state.
  throw InvalidResultException(eInvalidResult, "Unexpected journal mode");
}

result_t SqliteKeyValueStorage::Add(oxu::byte_range_t key, oxu::byte_range_t value, EntryId* id) {
  return Change([&] {
    const std::uint32_t hash = KeyHash(key);
    const auto read_id = [&](Statement& row) {
      if (id) *id = row.ColumnInt64(0);
    };
    WriteTransaction transaction(*this);
    // For a key that exists the caller gets the id of the present entry, whose value stays as it
    // is. The destructor of `transaction` ends what was begun.
    if (Select(kSelectByKey, read_id, hash, key)) return eAlreadyExists;
    Run(kInsert, hash, key, value);
    const EntryId added = db_->LastInsertRowid();
    transaction.Commit();
    // Set only after the commit, so a failed insertion does not hand out an id.
    if (id) *id = added;
    Trace(tracer(), kTraceDebug) << kTag << "Added entry with hash " << hash << ", id " << added
                                 << Suffix{this};
    return sOk;
  });
}

result_t SqliteKeyValueStorage::Update(oxu::byte_range_t key, oxu::byte_range_t value) {
  return Change([&] {
    const std::uint32_t hash = KeyHash(key);
    Run(kUpdateByKey, hash, key, value);
    return ChangedOne("Updated", {"hash", "key", hash});
  });
}

result_t SqliteKeyValueStorage::UpdateById(EntryId id, oxu::byte_range_t value) {
  return Change([&] {
    Run(kUpdateById, id, value);
    return ChangedOne("Updated", {"id", "index", static_cast<std::uint64_t>(id)});
  });
}

result_t SqliteKeyValueStorage::Set(oxu::byte_range_t key, oxu::byte_range_t value) {
  return Change([&] {
    const std::uint32_t hash = KeyHash(key);
    WriteTransaction transaction(*this);
    Run(kUpdateByKey, hash, key, value);
    const int changes = db_->Changes();
    // Thrown before the commit, so that an own transaction is rolled back and the rows keep their
    // old values. In a caller's transaction the decision is left to the caller.
    if (changes > 1) throw InvalidResultException(eUnexpected, "changes == 0");
    if (changes == 0) Run(kInsert, hash, key, value);
    transaction.Commit();
    Trace(tracer(), kTraceDebug) << kTag << (changes ? "Set entry (upd)" : "Set entry (new)")
                                 << " with hash " << hash << Suffix{this};
  });
}

result_t SqliteKeyValueStorage::Get(oxu::byte_range_t key, Buffer* value, EntryId* id) {
  return Operation([&] {
    const std::uint32_t hash = KeyHash(key);
    const auto read = [&](Statement& row) {
      if (id) *id = row.ColumnInt64(0);
      Assign(value, row.ColumnBlob(1));
    };
    // When nothing is found, `value` and `id` are left as they were. `id` may be null, `value` may
    // not.
    if (!Select(kSelectByKey, read, hash, key)) return eNotFound;
    Trace(tracer(), kTraceDebug) << kTag << "Got entry with hash " << hash << Suffix{this};
    return sOk;
  });
}

result_t SqliteKeyValueStorage::GetById(EntryId id, Buffer* key, Buffer* value) {
  return Operation([&] {
    const auto read = [&](Statement& row) {
      Assign(key, row.ColumnBlob(0));
      Assign(value, row.ColumnBlob(1));
    };
    // Unsigned for the trace only: an id of -1 appears there as 18446744073709551615.
    const auto number = static_cast<std::uint64_t>(id);
    if (!Select(kSelectById, read, id)) {
      Trace(tracer(), kTraceError)
          << kTag << FailedCheck("Step(get)") << "result = false: index not found - " << number;
      return eNotFound;
    }
    Trace(tracer(), kTraceDebug) << kTag << "Got entry with id " << number << Suffix{this};
    return sOk;
  });
}

result_t SqliteKeyValueStorage::Delete(oxu::byte_range_t key) {
  return Change([&] {
    const std::uint32_t hash = KeyHash(key);
    Run(kDeleteByKey, hash, key);
    return ChangedOne("Deleted", {"hash", "key", hash});
  });
}

result_t SqliteKeyValueStorage::DeleteById(EntryId id) {
  return Change([&] {
    Run(kDeleteById, id);
    return ChangedOne("Deleted", {"id", "index", static_cast<std::uint64_t>(id)});
  });
}

// Judges by the row count of the connection's last change, so it must follow that statement under
// the same lock. No row gives eNotFound, more than one eUnexpected. The default of `at` is taken
// at the call, so the trace names the operation. If hash 7 is missing, the line ends with "key not
// found - 7".
result_t SqliteKeyValueStorage::ChangedOne(const char* done, const Address& entry,
                                           SourcePosition at) {
  const int changes = db_->Changes();
  if (changes == 0) {
    Trace(tracer(), kTraceError) << kTag << FailedCheck("changes != 0", at)
                                 << "result = false: " << entry.noun << " not found - "
                                 << entry.number;
    return eNotFound;
  }
  if (changes > 1) {
    Trace(tracer(), kTraceError) << kTag << FailedCheck("changes == 1", at)
                                 << "result = false: possible base corruption - " << changes
                                 << " for " << entry.noun << " " << entry.number;
    return eUnexpected;
  }
  Trace(tracer(), kTraceDebug) << kTag << done << " entry with " << entry.kind << " "
                               << entry.number << Suffix{this};
  return sOk;
}

result_t SqliteKeyValueStorage::CreateEnumerator(IKeyValueStorageEnumerator** out) {
  return Guarded(tracer(), kTag, [&] {
    ObjectPtr<SqliteKeyValueStorageEnumerator> enumerator;
    const result_t result = Object<SqliteKeyValueStorageEnumerator>::CreateInstance(
        GetServiceLocator(), enumerator, this);
    if (Failed(result)) ThrowCheckResultFailed(result);
    *out = enumerator.relinquish();
  });
}

// Takes no lock and raises its failures, so the caller must hold lock_ and catch. With the ids 1,
// 2 and 5 in the table, 2 leads to 5 and 5 leads to 0. Starting from 0 finds the first entry, as
// SQLite numbers rows from 1.
EntryId SqliteKeyValueStorage::NextId(EntryId after) {
  EntryId next = 0;
  const auto read = [&](Statement& row) { next = row.ColumnInt64(0); };
  if (!Select(kSelectNextId, read, after)) return 0;
  // In a damaged file the search may land before the entry that it began from, again and again.
  if (next <= after) throw InvalidResultException(eBasesCorrupted, "next > after");
  return next;
}

void SqliteKeyValueStorage::ReadColumn(Query query, EntryId id, Buffer* out) {
  const auto read = [&](Statement& row) { Assign(out, row.ColumnBlob(0)); };
  // The entry may have been deleted since the enumerator moved to it.
  if (!Select(query, read, id)) throw InvalidResultException(eNotFound, "Step(get)");
}

// VACUUM fails inside a transaction, and then the log is left alone too. Entry ids survive it,
// because the id column is an INTEGER PRIMARY KEY and thus the rowid itself. The lock is held over
// both steps to keep other threads out between them.
result_t SqliteKeyValueStorage::Compact() {
  const std::lock_guard lock(lock_);
  const result_t result = Maintain("VACUUM", "compacted");
  // The file shrinks when the log has gone into it. Other storages may keep it from doing so now.
  if (Succeeded(result)) db_->Execute("PRAGMA wal_checkpoint(TRUNCATE)");
  return result;
}

// Within a caller's transaction this can still be rolled back. The file keeps its size until
// Compact.
result_t SqliteKeyValueStorage::Clear() { return Maintain("DELETE FROM storage", "cleared"); }

result_t SqliteKeyValueStorage::Maintain(const char* statement, const char* done) {
  return Change([&] {
    db_.Execute(statement);
    Trace(tracer(), kTraceInfo) << kTag << "Storage has been " << done << ": " << name_
                                << Suffix{this};
  });
}

result_t SqliteKeyValueStorage::BeginTransaction() { return ControlTransaction(kBegin, "Begin"); }

result_t SqliteKeyValueStorage::CommitTransaction() {
  const std::lock_guard lock(lock_);
  const result_t result = ControlTransaction(kCommit, "Commit");
  // A failed commit may leave the transaction open in SQLite, so it is ended here. The caller gets
  // the result of the commit, not that of the rollback.
  if (Failed(result)) RollbackTransaction();
  return result;
}

result_t SqliteKeyValueStorage::RollbackTransaction() {
  return ControlTransaction(kRollback, "Rollback");
}

result_t SqliteKeyValueStorage::ControlTransaction(Query query, const char* what) {
  return Operation([&] {
    // After a loss SQLite has no transaction, and ROLLBACK would fail. Skipping it lets the flag
    // be cleared below, which is what makes Change accept writes again.
    if (query != kRollback || !IsTransactionLost()) Run(query);
    // Reached only if the statement succeeded: a second BEGIN fails in SQLite and leaves the flag
    // set.
    in_transaction_ = query == kBegin;
    Trace(tracer(), kTraceInfo) << kTag << what << " transaction: " << name_ << Suffix{this, false};
  });
}

}  // namespace data_storage
