#include "platform/files/draft.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <utility>

#include <oxu/runtime/value/crc32.h>

#include "platform/errors/native_error.h"
#include "platform/files/file_at.h"

namespace oxu::platform {
namespace {

constexpr char kOpenFiles[] = "/proc/self/fd/";

// The writer holds a lock on a byte beyond any content, by which others know that it is alive.
constexpr std::uint64_t kLivingByte = std::uint64_t{1} << 62;

// The names of the drafts for a file, by number. Machines that share the folder may not see each
// other's locks, so each has names of its own.
std::string NameOf(const std::string& target, std::uint64_t number) {
  utsname machine;
  uname(&machine);
  const std::uint32_t file = Crc32Of(std::string(machine.nodename) + '/' + target);
  char name[32];
  std::snprintf(name, sizeof name, ".oxu-%016" PRIx64 ".draft", number << 32 | file);
  return name;
}

}  // namespace

Draft::~Draft() {
  if (!name_.empty()) unlinkat(folder_, name_.c_str(), 0);
}

Error Draft::Create() {
  if (faccessat(AT_FDCWD, kOpenFiles, X_OK, AT_EACCESS) == 0) {  // there it gets its name
    file_ = File(openat(folder_, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
  }
  if (!file_.is_open()) return TakeName();
  (void)file_.LockRange(kLivingByte, 1, File::Lock::kExclusive, false);
  return kNoError;
}

Error Draft::Publish() {
  if (const Error error = file_.Flush()) return error;
  if (name_.empty()) {
    if (const Error error = TakeName()) return error;
  }
  if (const Error error =
          RenameFileAt(folder_, name_.c_str(), target_.c_str(), Existing::kReplace)) {
    return error;
  }
  name_.clear();
  File folder(openat(folder_, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder.is_open()) {
    if (const Error error = folder.Flush(); error != kInvalidParameter) return error;
  }
  // One that can't be read, or not be flushed alone, reaches it with all else.
  return syncfs(file_.descriptor()) == 0 ? kNoError : LastError().number();
}

// Looks on as long as there is a file of the next number, so that none is left for good.
Error Draft::TakeName() {
  constexpr std::uint64_t kUsualDrafts = 8;  // those between them may have gone already
  constexpr std::uint64_t kMostDrafts = 1000;
  Error error = kAlreadyExists;
  std::uint64_t end = kUsualDrafts;
  for (std::uint64_t number = 0; number < end; ++number) {
    const std::string name = NameOf(target_, number);
    const bool was_there = RemoveLeft(name);
    if (error == kAlreadyExists) error = TryName(name);
    end = was_there || error == kAlreadyExists ? kMostDrafts : kUsualDrafts;
  }
  return error;
}

Error Draft::TryName(const std::string& name) {
  if (file_.is_open()) {
    const std::string open_file = kOpenFiles + std::to_string(file_.descriptor());
    if (linkat(AT_FDCWD, open_file.c_str(), folder_, name.c_str(), AT_SYMLINK_FOLLOW) != 0) {
      return LastError().number();
    }
  } else {
    File made(openat(folder_, name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600));
    if (!made.is_open()) return LastError().number();
    // Until it is locked it may pass for a left one. Where there are no locks, none does.
    const Error error = made.LockRange(kLivingByte, 1, File::Lock::kExclusive, false);
    if (error == kLockViolation || !IsNamed(made, name)) return kAlreadyExists;
    file_ = std::move(made);
  }
  name_ = name;
  return kNoError;
}

bool Draft::RemoveLeft(const std::string& name) const {
  File left(openat(folder_, name.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!left.is_open()) return errno != ENOENT;
  if (left.LockRange(kLivingByte, 1, File::Lock::kExclusive, false) == kNoError &&
      IsNamed(left, name)) {
    unlinkat(folder_, name.c_str(), 0);
  }
  return true;
}

bool Draft::IsNamed(const File& file, const std::string& name) const {
  struct stat opened;
  return fstat(file.descriptor(), &opened) == 0 && StillNamed(folder_, name.c_str(), opened);
}

}  // namespace oxu::platform
