#include "platform/sqlite_calls/sqlite_calls.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <utility>

#include "platform/errors/native_error.h"
#include "platform/files/file_identity.h"
#include "platform/process/process_wide.h"

namespace oxu::platform {
namespace {

// An open file that has the locks of another one.
struct Holder {
  explicit Holder(File opened) : file(std::move(opened)) {}

  File file;
  const OwnLock lock = MakeOwnLock(&file);
};

// What is known of a descriptor that SQLite has of a file.
struct Use {
  FileIdentity identity;
  // Null when the system has only POSIX locks for the file, or it may only be read.
  std::shared_ptr<Holder> holder;
  bool may_write = false;
};

struct Uses {
  std::mutex mutex;
  std::map<int, Use> by_file;
};

// False when the process can't open it now.
bool OpenHolder(int file, std::shared_ptr<Holder>* holder) {
  char path[32];
  std::snprintf(path, sizeof path, "/proc/self/fd/%d", file);
  File again(RetryInterrupted([&] { return open(path, O_RDWR | O_CLOEXEC); }));
  if (!again.is_open()) return errno != EMFILE && errno != ENFILE && errno != ENOMEM;
  struct flock any {};
  any.l_type = F_RDLCK;
  if (fcntl(again.descriptor(), F_OFD_GETLK, &any) == 0) {
    *holder = std::make_shared<Holder>(std::move(again));
  }
  return true;
}

// Null when the process can't open the file now. Lasts until SQLite closes its descriptor.
const Use* FindUse(int file) {
  auto& [mutex, by_file] = ProcessWide<Uses>();
  const std::lock_guard lock(mutex);
  if (const auto known = by_file.find(file); known != by_file.end()) return &known->second;
  struct stat status;
  if (fstat(file, &status) != 0) return nullptr;
  const bool may_write = (fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY;
  Use use{{status.st_dev, status.st_ino}, nullptr, may_write};
  const auto same = std::ranges::find_if(
      by_file, [&use](const auto& other) { return other.second.identity == use.identity; });
  if (same != by_file.end()) {
    use.holder = same->second.holder;
  } else if (!OpenHolder(file, &use.holder)) {
    return nullptr;
  }
  return &by_file.emplace(file, std::move(use)).first->second;
}

// What is open only for reading takes no write lock, as with POSIX locks: SQLite tells by that who
// may clean up. Whoever asks for one still learns whether others use the file.
int Lock(int file, int command, struct flock* lock) {
  const Use* const use = FindUse(file);
  if (!use) return -1;
  const auto& [identity, holder, may_write] = *use;
  const int locked = holder ? holder->file.descriptor() : file;
  const int get = holder ? F_OFD_GETLK : F_GETLK;
  const int set = holder ? F_OFD_SETLK : F_SETLK;
  lock->l_pid = 0;
  if (command == F_GETLK) return fcntl(locked, get, lock);
  if (lock->l_type != F_WRLCK || may_write) return fcntl(locked, set, lock);
  struct flock other {};
  other.l_type = F_WRLCK;
  errno = fcntl(locked, get, &other) == 0 && other.l_type != F_UNLCK ? EAGAIN : EBADF;
  return -1;
}

int Fcntl(int file, int command, ...) {
  std::va_list arguments;
  va_start(arguments, command);
  void* const argument = va_arg(arguments, void*);
  va_end(arguments);
  if (command != F_SETLK && command != F_GETLK) return fcntl(file, command, argument);
  try {
    return Lock(file, command, static_cast<struct flock*>(argument));
  } catch (const std::bad_alloc&) {
    errno = ENOMEM;
    return -1;
  }
}

// Some locks SQLite only ends by this: they go when it has no other descriptor of the file.
int Close(int file) {
  auto& [mutex, by_file] = ProcessWide<Uses>();
  std::unique_lock lock(mutex);
  auto entry = by_file.extract(file);
  lock.unlock();
  entry = {};
  return close(file);
}

// As root, SQLite gives each new file to the database's owner, who mostly has it already. The call
// is a privileged one, which ends a service whose unit forbids it.
int Fchown(int file, uid_t owner, gid_t group) {
  struct stat present;
  const bool is_his =
      fstat(file, &present) == 0 && present.st_uid == owner && present.st_gid == group;
  return is_his ? 0 : fchown(file, owner, group);
}

}  // namespace

void ReplaceSystemCalls(sqlite3_vfs* system) {
  if (!system) return;
  system->xSetSystemCall(system, "fcntl", reinterpret_cast<sqlite3_syscall_ptr>(Fcntl));
  system->xSetSystemCall(system, "close", reinterpret_cast<sqlite3_syscall_ptr>(Close));
  system->xSetSystemCall(system, "fchown", reinterpret_cast<sqlite3_syscall_ptr>(Fchown));
}

}  // namespace oxu::platform
