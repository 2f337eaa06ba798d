#include "sqlite_loader/database_files.h"

#include <algorithm>
#include <vector>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/file.h"
#include "oxu/runtime/time/clock.h"
#include "platform/threads/thread.h"

namespace oxu::sqlite_loader {
namespace {

using safe_sqlite3::Connection;
using safe_sqlite3::SqliteFunctionResult;

constexpr const char16_t* kCompanionSuffixes[] = {kWalSuffix, kShmSuffix, u"-journal"};

constexpr int kNewDatabase = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;

constexpr char kFoldLog[] = "PRAGMA wal_checkpoint(TRUNCATE)";

result_t UnlessMissing(result_t result) {
  return result == eFileNotFound || result == ePathNotFound ? sOk : result;
}

result_t DeleteCompanions(wstring_view_t path) {
  for (const char16_t* suffix : kCompanionSuffixes) {
    const result_t result = UnlessMissing(filesystem::DeleteFile(WithSuffix(path, suffix)));
    if (Failed(result)) return result;
  }
  return sOk;
}

void Discard(wstring_view_t path) {
  filesystem::DeleteFile(path);
  DeleteCompanions(path);
}

result_t Rename(wstring_view_t from, wstring_view_t to) {
  return Win32ErrorToResult(platform::RenameFile(from, to, platform::Existing::kReplace));
}

result_t CopyFile(wstring_view_t from, wstring_view_t to) {
  filesystem::File source, target;
  result_t result =
      source.Open(from, platform::kAccessRead | platform::kShareAll, platform::kOpenExisting);
  if (Succeeded(result)) result = target.Open(to, platform::kAccessWrite, platform::kCreateAlways);
  std::vector<std::uint8_t> block(0x40000);
  while (Succeeded(result)) {
    std::uint32_t count = 0;
    result = source.Read(block.data(), static_cast<std::uint32_t>(block.size()), &count);
    if (Failed(result)) break;
    if (count == 0) return target.Flush();
    result = target.Write(block.data(), count, &count);
  }
  return result;
}

// The database comes last: where there are only POSIX locks, closing it ends the claim's.
result_t CopyFiles(wstring_view_t from, wstring_view_t to) {
  for (const char16_t* suffix : kCompanionSuffixes) {
    const result_t result = CopyFile(WithSuffix(from, suffix), WithSuffix(to, suffix));
    if (Failed(UnlessMissing(result))) return result;
  }
  return CopyFile(from, to);
}

result_t CopySnapshot(wstring_view_t from, wstring_view_t to) {
  const auto source = Connection::OpenAndHold(from, SQLITE_OPEN_READONLY, {});
  if (source->opened() != SQLITE_OK) return MapSqliteResult(source->opened());
  const auto target = Connection::Open(to, kNewDatabase);
  if (target->opened() != SQLITE_OK) return MapSqliteResult(target->opened());
  return MapSqliteResult(target->CopyFrom(*source));
}

result_t Copy(wstring_view_t from, wstring_view_t to) {
  Connection::Open(to, kNewDatabase);  // with the access rights of any other new one
  const DatabaseClaim claim(from);
  return claim.granted() ? CopyFiles(from, to) : CopySnapshot(from, to);
}

bool LeadsTo(wstring_view_t path, const platform::File& file) {
  platform::FileIdentity named, opened;
  return !platform::GetFileIdentity(path, &named) && !platform::GetFileIdentity(file, &opened) &&
         named == opened;
}

// Reads the file to its end, so that the system has all of it in memory.
int ReadThrough(sqlite3_file& file) {
  sqlite3_int64 size = 0;
  int result = file.pMethods->xFileSize(&file, &size);
  std::vector<char> block(0x10000);
  for (sqlite3_int64 at = 0; at < size && result == SQLITE_OK; at += std::ssize(block)) {
    const auto count = static_cast<int>(std::min<sqlite3_int64>(std::ssize(block), size - at));
    result = file.pMethods->xRead(&file, block.data(), count, at);
  }
  return result;
}

SqliteFunctionResult FindDamage(wstring_view_t path) {
  const auto db = Connection::OpenAndHold(path, SQLITE_OPEN_READWRITE, {});
  SqliteFunctionResult result = db->opened();
  for (const int which : {SQLITE_FCNTL_FILE_POINTER, SQLITE_FCNTL_JOURNAL_POINTER}) {
    sqlite3_file* file = nullptr;
    if (result == SQLITE_OK) result = db->FileControl(which, &file);
    if (result == SQLITE_OK && file && file->pMethods) {
      result = db->Run([&] { return ReadThrough(*file); });
    }
  }
  if (result != SQLITE_OK) return result;
  safe_sqlite3::Statement check;
  result = check.Prepare(db, "PRAGMA integrity_check(1)");
  if (result == SQLITE_OK) result = check.Step();
  if (result != SQLITE_ROW) return result;
  const bool is_sound = check.ColumnText(0) == "ok";
  result = check.ColumnsResult();
  return is_sound || result != SQLITE_OK ? result : SqliteFunctionResult{SQLITE_CORRUPT};
}

// Does the work as soon as the database is not in use. Nothing when the path no longer leads to
// `file`: another process has been faster, and its database is left alone.
template <class Work>
result_t WhenUnused(wstring_view_t path, const platform::File& file, duration_t wait, Work work) {
  constexpr duration_t kPause = 10;
  for (const Stopwatch stopwatch;; platform::SleepFor(kPause)) {
    DatabaseClaim claim(path);
    if (!LeadsTo(path, file)) return sOk;
    const result_t result = claim.granted() ? work(claim) : eSharingViolation;
    if (result != eSharingViolation || stopwatch.ElapsedMilliseconds() >= wait) return result;
  }
}

}  // namespace

wstring_t WithSuffix(wstring_view_t path, wstring_view_t suffix) {
  wstring_t whole(path);
  whole.append(suffix);
  return whole;
}

std::uint64_t FileSizeOrZero(wstring_view_t path) {
  filesystem::FileAttributesData data;
  return Succeeded(filesystem::GetAttributesData(path, &data)) ? data.size : 0;
}

DatabaseClaim::DatabaseClaim(wstring_view_t path)
    : no_opening_(OpenFiles::Instance()), path_(path) {
  granted_ =
      filesystem::IsExists(path_) != sOk || (!OpenFiles::Instance().Find(path_) && LockOutOthers());
}

// Through SQLite's own file object, which knows the host's connections too, locks a damaged file
// like any other, and can be closed without harm to anybody's locks.
bool DatabaseClaim::LockOutOthers() {
  do {
    locked_ = nullptr;
    connection_ = Connection::Open(path_, SQLITE_OPEN_READWRITE);
    if (connection_->opened() != SQLITE_OK ||
        connection_->FileControl(SQLITE_FCNTL_FILE_POINTER, &locked_) != SQLITE_OK) {
      return filesystem::IsExists(path_) != sOk;
    }
    if (!Lock()) {
      connection_.reset();  // what it has locked so far would be in the way of others
      return false;
    }
  } while (connection_->HasMoved());  // before it was locked
  return true;
}

bool DatabaseClaim::Lock() const {
  const auto lock = [this](int level) { return locked_->pMethods->xLock(locked_, level); };
  // A read-only file takes no write lock, but others are still found.
  return lock(SQLITE_LOCK_SHARED) == SQLITE_OK && lock(SQLITE_LOCK_RESERVED) != SQLITE_BUSY &&
         lock(SQLITE_LOCK_EXCLUSIVE) != SQLITE_BUSY;
}

result_t DatabaseClaim::FoldLog() {
  if (!locked_) return eUnspecified;
  const result_t result = MapSqliteResult(connection_->Execute(kFoldLog));
  // Where there is no log, the statement has ended the lock.
  granted_ = Lock() && !connection_->HasMoved();
  return granted_ ? result : eSharingViolation;
}

// Until the end it is a whole database, even without its log. A connection that has failed to fold
// the log may have it open without having read the database. SQLite then misses that this has gone,
// and takes the log of a new one for its own.
result_t DatabaseClaim::Delete() {
  if (granted_ && Failed(FoldLog())) {
    connection_.reset();
    granted_ = granted_ && LockOutOthers();
  }
  return DeleteDamaged();
}

// As soon as the database has lost its name, another process may make a new one with a log. So the
// old log goes first.
result_t DatabaseClaim::DeleteDamaged() const {
  if (!granted_) return eSharingViolation;
  if (!locked_) return eFileNotFound;
  const result_t result = DeleteCompanions(path_);
  return Failed(result) ? result : filesystem::DeleteFile(path_);
}

result_t DatabaseClaim::MoveTo(wstring_view_t target) const {
  if (!granted_) return eSharingViolation;
  if (!locked_) return eFileNotFound;
  Discard(target);
  for (const char16_t* suffix : kCompanionSuffixes) {
    const result_t result = Rename(WithSuffix(path_, suffix), WithSuffix(target, suffix));
    if (Failed(UnlessMissing(result))) return result;
  }
  return Rename(path_, target);
}

result_t DatabaseClaim::ReplaceWithCopyOf(wstring_view_t source) {
  if (!granted_) return eSharingViolation;
  result_t result = FoldLog();  // now, for another process may use the moment without a lock
  if (Failed(result) && result != eBasesCorrupted) return result;
  const wstring_t copy = WithSuffix(path_, u".new");
  Discard(copy);
  result = Copy(source, copy);
  if (Succeeded(result)) result = DatabaseClaim(copy).FoldLog();
  if (Succeeded(result)) result = DeleteCompanions(copy);
  if (Succeeded(result)) result = DeleteCompanions(path_);
  if (Succeeded(result)) result = Rename(copy, path_);
  if (Failed(result)) Discard(copy);
  return result;
}

result_t LookAgain(wstring_view_t path, const platform::File& damaged) {
  const result_t result = MapSqliteResult(FindDamage(path));
  return LeadsTo(path, damaged) ? result : eBasesCorrupted;
}

result_t RemoveDamaged(wstring_view_t path, const platform::File& damaged, wstring_view_t backup,
                       duration_t wait) {
  return WhenUnused(path, damaged, wait, [&](const DatabaseClaim& claim) {
    return backup.empty() ? claim.DeleteDamaged() : claim.MoveTo(backup);
  });
}

result_t ReplaceDatabase(wstring_view_t path, wstring_view_t source, duration_t wait) {
  Connection::Open(path, kNewDatabase);  // what isn't there can't be claimed
  platform::File replaced;
  if (const platform::Error error =
          replaced.Open(path, platform::kShareAll, platform::kOpenExisting)) {
    return Win32ErrorToResult(error);
  }
  if (LeadsTo(source, replaced)) return sOk;
  return WhenUnused(path, replaced, wait,
                    [&](DatabaseClaim& claim) { return claim.ReplaceWithCopyOf(source); });
}

}  // namespace oxu::sqlite_loader
