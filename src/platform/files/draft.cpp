#include "platform/files/draft.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <utility>

#include <oxu/runtime/value/crc32.h>

#include "platform/errors/native_error.h"
#include "platform/files/file_at.h"
#include "platform/memory/random.h"

namespace oxu::platform {
namespace {

constexpr char kOpenFiles[] = "/proc/self/fd/";

// The writer holds a lock on a byte beyond any content, by which others know that it is alive.
constexpr std::uint64_t kLivingByte = std::uint64_t{1} << 62;

// How many processes can save a file at once under names that others find.
constexpr std::uint64_t kPlaces = 8;

std::string NameOf(std::uint64_t number) {
  char name[32];
  std::snprintf(name, sizeof name, ".oxu-%016" PRIx64 ".draft", number);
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

Error Draft::TakeName() {
  Error error = kAlreadyExists;
  for (std::uint64_t place = 0; place < kPlaces; ++place) {
    const std::string name = NameOf(place << 32 | Crc32Of(target_));
    RemoveLeft(name);
    if (error == kAlreadyExists) error = TryName(name);
  }
  if (error != kAlreadyExists) return error;
  std::uint64_t unique;
  RandomBytes(&unique, sizeof unique);
  return TryName(NameOf(unique));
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

void Draft::RemoveLeft(const std::string& name) const {
  File left(openat(folder_, name.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (left.is_open() && left.LockRange(kLivingByte, 1, File::Lock::kExclusive, false) == kNoError &&
      IsNamed(left, name)) {
    unlinkat(folder_, name.c_str(), 0);
  }
}

bool Draft::IsNamed(const File& file, const std::string& name) const {
  struct stat opened;
  return fstat(file.descriptor(), &opened) == 0 && StillNamed(folder_, name.c_str(), opened);
}

}  // namespace oxu::platform
