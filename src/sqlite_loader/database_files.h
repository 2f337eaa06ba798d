// Deleting, moving and copying a database together with the two files that accompany it.
#pragma once

#include <mutex>

#include <oxu/runtime/text/basic_string.h>

#include "sqlite_loader/connection.h"

namespace oxu::sqlite_loader {

inline constexpr char16_t kWalSuffix[] = u"-wal";  // the write-ahead log
inline constexpr char16_t kShmSuffix[] = u"-shm";  // its index

wstring_t WithSuffix(wstring_view_t path, wstring_view_t suffix);

// 0 when it can't be told. The file is not opened: where there are only POSIX locks, closing it
// would end the process's.
std::uint64_t FileSizeOrZero(wstring_view_t path);

// The right to treat a database as plain files: nobody has it open, and nobody starts to use it
// while the claim lives. A database that doesn't exist can be claimed too.
//
// Other processes are known by their locks. With a write-ahead log they always hold one, without it
// only during a transaction.
class DatabaseClaim {
 public:
  explicit DatabaseClaim(wstring_view_t path);

  // When the database is in use, all operations answer eSharingViolation.
  bool granted() const { return granted_; }

  // eFileNotFound or ePathNotFound when there is no database.
  result_t Delete();
  // The same, where the content doesn't matter.
  result_t DeleteDamaged() const;
  // Replaces the files of that name.
  result_t MoveTo(wstring_view_t target) const;
  // See ReplaceDatabase. The database has to exist.
  result_t ReplaceWithCopyOf(wstring_view_t source);

 private:
  bool LockOutOthers();
  bool Lock() const;
  // Leaves all that the database holds in its one file.
  result_t FoldLog();

  const std::lock_guard<OpenFiles> no_opening_;
  const wstring_t path_;
  safe_sqlite3::SqliteConnectionHolder connection_;  // ends the locks when it is closed
  sqlite3_file* locked_ = nullptr;
  bool granted_ = false;
};

// A second look at a database in which damage was found: a read that fails, once or each time, can
// look like that. sOk when it is sound, eBasesCorrupted when it is damaged or, as in RemoveDamaged,
// the path leads elsewhere by now. Anything else is a failure to read it.
result_t LookAgain(wstring_view_t path, const platform::File& damaged);

// Deletes a damaged database, or moves it to `backup` if that is no empty path. `damaged` was
// opened from the path, for its facts only, before the damage was found: when the path leads
// elsewhere by now, another process has been faster, and its database is left alone.
// eSharingViolation when the damaged one is still in use after that many milliseconds.
result_t RemoveDamaged(wstring_view_t path, const platform::File& damaged, wstring_view_t backup,
                       duration_t wait);

// Replaces a database, or none, with a copy of another one, which may be in use; when both paths
// lead to one database, that stays. The path leads to the old database, be it an empty one, or to
// the new one at every moment, and both are whole. Of several processes that do so at once only one
// copies. eSharingViolation when the old database is still in use after that many milliseconds.
result_t ReplaceDatabase(wstring_view_t path, wstring_view_t source, duration_t wait);

}  // namespace oxu::sqlite_loader
