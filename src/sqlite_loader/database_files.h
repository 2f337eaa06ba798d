// Deleting, moving and copying a database together with the two files that accompany it.
#pragma once

#include <mutex>

#include <oxu/runtime/text/basic_string.h>

#include "sqlite_loader/connection.h"

namespace oxu::sqlite_loader {

inline constexpr char16_t kWalSuffix[] = u"-wal";  // the write-ahead log
inline constexpr char16_t kShmSuffix[] = u"-shm";  // its index

wstring_t WithSuffix(wstring_view_t path, wstring_view_t suffix);

// 0 when it can't be told. The file is not opened: closing it would end the process's locks on it.
std::uint64_t FileSizeOrZero(wstring_view_t path);

// The right to treat a database as plain files: nobody has it open, and nobody starts to use it
// while the claim lives. A database that doesn't exist can be claimed too.
//
// Other processes are known by their locks. With a write-ahead log they always hold one, without it
// only during a transaction.
class DatabaseClaim {
 public:
  explicit DatabaseClaim(wstring_view_t path);
  ~DatabaseClaim();

  // When the database is in use, all operations answer eSharingViolation.
  bool granted() const { return granted_; }

  // eFileNotFound or ePathNotFound when there is no database.
  result_t Delete() const;
  // Replaces the files of that name.
  result_t MoveTo(wstring_view_t target) const;
  // Replaces the database with a copy of another one, which may be in use. When the copy can't be
  // made, the database stays as it was.
  result_t ReplaceWithCopyOf(wstring_view_t source) const;

 private:
  bool LockOutOthers();

  const std::lock_guard<OpenFiles> no_opening_;
  const wstring_t path_;
  safe_sqlite3::SqliteConnectionHolder connection_;
  sqlite3_file* locked_ = nullptr;
  bool granted_ = false;
};

}  // namespace oxu::sqlite_loader
