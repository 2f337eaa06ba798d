// A disk that fails to read databases.
#pragma once

#include <unistd.h>

#include <cerrno>

#include "sqlite_loader/connection.h"

namespace oxu {

// While it lives, the read of that number fails, counted from 1. With `for_good` every later one
// from the same place in a file does so too.
class FailingReads {
 public:
  FailingReads(int number, bool for_good) {
    left_ = number;
    for_good_ = for_good;
    bad_place_ = -1;
    Replace(reinterpret_cast<sqlite3_syscall_ptr>(Read));
  }
  FailingReads(const FailingReads&) = delete;
  ~FailingReads() { Replace(nullptr); }

  // Whether it has come to that.
  bool have_failed() const { return left_ <= 0; }

 private:
  static ssize_t Read(int file, void* to, std::size_t size, off_t at) {
    if (--left_ == 0 && for_good_) bad_place_ = at;
    const off_t to_bad_place = bad_place_ - at;
    const bool is_bad = to_bad_place >= 0 && to_bad_place < static_cast<off_t>(size);
    if (left_ != 0 && !is_bad) return pread(file, to, size, at);
    errno = EIO;
    return -1;
  }

  static void Replace(sqlite3_syscall_ptr read) {
    const auto any =
        safe_sqlite3::Connection::Open(safe_sqlite3::Connection::kInMemory, SQLITE_OPEN_READWRITE);
    sqlite3_vfs* system = nullptr;
    any->FileControl(SQLITE_FCNTL_VFS_POINTER, &system);
    for (const char* name : {"pread", "pread64"}) system->xSetSystemCall(system, name, read);
  }

  static inline int left_;
  static inline bool for_good_;
  static inline off_t bad_place_;
};

}  // namespace oxu
