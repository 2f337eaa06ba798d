// The system calls that SQLite makes in another way here, above all those for its locks: only it
// ends them.
//
// It takes POSIX locks. They belong to the process, and end when that closes any descriptor of the
// file, such as one through which it has just read the file for a backup. These belong to an open
// file of their own: one for all descriptors that SQLite has of a file, for its connections share
// what they have locked. Both kinds respect each other, within one process too.
#include <fcntl.h>
#include <pthread.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <map>
#include <mutex>
#include <new>
#include <utility>

namespace {

// In place of a descriptor:
constexpr int kNone = -1;  // the system has only POSIX locks for this file, or it may only be read
constexpr int kFailed = -2;

std::mutex mutex;
// The descriptor that has a file's locks, by each that SQLite has of the file.
std::map<int, int>& holders = *new std::map<int, int>;
// In a forked process, where this SQLite takes its parent's locks for its own.
bool is_inherited = false;

bool AreSameFile(int one, int other) {
  struct stat first, second;
  return fstat(one, &first) == 0 && fstat(other, &second) == 0 && first.st_dev == second.st_dev &&
         first.st_ino == second.st_ino;
}

int OpenHolder(int file) {
  char path[32];
  std::snprintf(path, sizeof path, "/proc/self/fd/%d", file);
  int holder;
  do holder = open(path, O_RDWR | O_CLOEXEC);
  while (holder < 0 && errno == EINTR);
  if (holder < 0) return errno == EMFILE || errno == ENFILE || errno == ENOMEM ? kFailed : kNone;
  struct flock any {};
  any.l_type = F_RDLCK;
  if (fcntl(holder, F_OFD_GETLK, &any) == 0) return holder;
  close(holder);
  return kNone;
}

int HolderOf(int file) {
  const std::lock_guard lock(mutex);
  const auto [entry, is_new] = holders.emplace(file, kNone);
  if (!is_new) return entry->second;
  const auto same = std::find_if(holders.begin(), holders.end(), [&](const auto& other) {
    return other.first != file && AreSameFile(other.first, file);
  });
  const int holder = same == holders.end() ? OpenHolder(file) : same->second;
  entry->second = holder;
  if (holder == kFailed) holders.erase(entry);
  return holder;
}

// What is open only for reading takes no write lock, as with POSIX locks: SQLite tells by that who
// may clean up. Whoever asks for one still learns whether others use the file.
int Lock(int file, int command, struct flock* lock) {
  int holder = is_inherited ? kFailed : HolderOf(file);
  if (holder == kFailed) return -1;
  int set = F_OFD_SETLK, get = F_OFD_GETLK;
  if (holder == kNone) holder = file, set = F_SETLK, get = F_GETLK;
  lock->l_pid = 0;
  if (command == F_GETLK) return fcntl(holder, get, lock);
  if (lock->l_type != F_WRLCK || (fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY) {
    return fcntl(holder, set, lock);
  }
  struct flock other {};
  other.l_type = F_WRLCK;
  errno = fcntl(holder, get, &other) == 0 && other.l_type != F_UNLCK ? EAGAIN : EBADF;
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

// The descriptor that has the file's locks when SQLite has no other of the file any more.
int LastHolderOf(int file) {
  const std::lock_guard lock(mutex);
  const auto node = holders.extract(file);
  const auto is_needed = [&](const auto& other) { return other.second == node.mapped(); };
  return node && std::none_of(holders.begin(), holders.end(), is_needed) ? node.mapped() : kNone;
}

// Some locks SQLite only ends by this.
int Close(int file) {
  const int holder = LastHolderOf(file);
  if (holder != kNone) close(holder);
  return close(file);
}

// Or the parent's locks would outlive the parent.
void CloseHolders() {
  for (auto& [file, holder] : holders) {
    if (holder != kNone) close(std::exchange(holder, kNone));
  }
  is_inherited = true;
}

// As root, SQLite gives each new file to the database's owner, who mostly has it already. The call
// is a privileged one, which ends a service whose unit forbids it.
int Fchown(int file, uid_t owner, gid_t group) {
  struct stat present;
  const bool is_his =
      fstat(file, &present) == 0 && present.st_uid == owner && present.st_gid == group;
  return is_his ? 0 : fchown(file, owner, group);
}

bool ReplaceSystemCalls() {
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  if (!system) return false;
  system->xSetSystemCall(system, "fcntl", reinterpret_cast<sqlite3_syscall_ptr>(Fcntl));
  system->xSetSystemCall(system, "close", reinterpret_cast<sqlite3_syscall_ptr>(Close));
  system->xSetSystemCall(system, "fchown", reinterpret_cast<sqlite3_syscall_ptr>(Fchown));
  pthread_atfork([] { mutex.lock(); }, [] { mutex.unlock(); },
                 [] {
                   CloseHolders();
                   mutex.unlock();
                 });
  return true;
}

// When the library is loaded, after `holders` has been made.
[[maybe_unused]] const bool are_replaced = ReplaceSystemCalls();

}  // namespace
