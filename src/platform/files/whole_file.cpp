#include "platform/files/whole_file.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <iterator>
#include <utility>

#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"
#include "platform/files/access_list.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/memory/random.h"

namespace oxu::platform {
namespace {

constexpr char kOpenFiles[] = "/proc/self/fd/";

// A draft is called after the file that it is for, with these and a number of 16 digits between.
// Its process holds a lock on a byte beyond any content, by which others know that it is alive.
constexpr std::string_view kDraftMark = ".";
constexpr std::string_view kDraftSuffix = ".draft";
constexpr std::size_t kDraftDigits = 16;
constexpr std::uint64_t kLivingByte = std::uint64_t{1} << 62;

constexpr std::size_t kLongestStem =
    NAME_MAX - kDraftMark.size() - kDraftDigits - kDraftSuffix.size();

// New content on its way to a path. It has no name until it is whole, where the file system allows
// that, so that a process that dies meanwhile leaves nothing behind.
class Draft {
 public:
  explicit Draft(std::string path)
      : path_(std::move(path)),
        folder_(path_, 0, path_.rfind('/') + 1),
        beginning_(path_, folder_.size(), kLongestStem) {
    beginning_ += kDraftMark;
    if (folder_.empty()) folder_ = "./";
  }
  ~Draft() {
    if (is_named_) unlink(name_.c_str());
  }

  Error Write(std::string_view content) {
    if (const Error error = Create()) return error;
    struct stat former;
    if (stat(path_.c_str(), &former) == 0) {
      if (!KeepGroup(former)) return kAccessDenied;  // its rights would be another group's
      if (const Error error = CopyPermissions(path_.c_str(), file_)) return error;
    }
    std::size_t written;
    if (const Error error = file_.Write(content.data(), content.size(), &written)) return error;
    return file_.Flush();
  }

  // Returns when the folder has reached the device too.
  Error Publish() {
    if (!is_named_) {
      const std::string open_file = kOpenFiles + std::to_string(file_.descriptor());
      if (linkat(AT_FDCWD, open_file.c_str(), AT_FDCWD, name_.c_str(), AT_SYMLINK_FOLLOW) != 0) {
        return LastError().number();
      }
      is_named_ = true;
    }
    if (rename(name_.c_str(), path_.c_str()) != 0) return TranslatePathErrno(errno, path_.c_str());
    is_named_ = false;
    RemoveLeftDrafts();
    File folder(open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder.is_open()) return folder.Flush();
    // One that can't be read reaches it with all else.
    return syncfs(file_.descriptor()) == 0 ? kNoError : LastError().number();
  }

 private:
  Error Create() {
    if (access(kOpenFiles, X_OK) == 0) {  // there it gets its name
      file_ = File(open(folder_.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    }
    is_named_ = !file_.is_open();
    do {
      PickName();  // each time: who took the last one for a left one may be yet to remove its name
      if (is_named_) {
        file_ = File(open(name_.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600));
      }
      if (!file_.is_open()) return TranslatePathErrno(errno, name_.c_str());
      // Waits only for one who takes the new file for a left one. Some file systems have no locks.
      (void)file_.LockRange(kLivingByte, 1, File::Lock::kExclusive, true);
    } while (is_named_ && access(name_.c_str(), F_OK) != 0);
    return kNoError;
  }

  void PickName() {
    std::uint64_t unique;
    RandomBytes(&unique, sizeof unique);
    char digits[kDraftDigits];
    const auto length =
        std::to_chars(std::begin(digits), std::end(digits), unique, 16).ptr - digits;
    name_ = folder_ + beginning_;
    name_.append(kDraftDigits - static_cast<std::size_t>(length), '0').append(digits, length);
    name_ += kDraftSuffix;
  }

  // And the owner, if this user may give files away.
  bool KeepGroup(const struct stat& former) {
    struct stat own;
    return fchown(file_.descriptor(), former.st_uid, former.st_gid) == 0 ||
           fchown(file_.descriptor(), static_cast<uid_t>(-1), former.st_gid) == 0 ||
           (fstat(file_.descriptor(), &own) == 0 && own.st_gid == former.st_gid);
  }

  // Those of processes that died between naming and renaming theirs.
  void RemoveLeftDrafts() const {
    DIR* const folder = opendir(folder_.c_str());
    if (!folder) return;
    while (const dirent* const entry = readdir(folder)) {
      const std::string_view name = entry->d_name;
      if (name.size() != beginning_.size() + kDraftDigits + kDraftSuffix.size() ||
          !name.starts_with(beginning_) || !name.ends_with(kDraftSuffix)) {
        continue;
      }
      File draft(
          openat(dirfd(folder), entry->d_name, O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
      if (draft.is_open() &&
          draft.LockRange(kLivingByte, 1, File::Lock::kExclusive, false) == kNoError) {
        unlinkat(dirfd(folder), entry->d_name, 0);
      }
    }
    closedir(folder);
  }

  const std::string path_;
  std::string folder_;
  std::string beginning_;  // of the names of all drafts for the path
  std::string name_;       // beside the path, and nobody else's
  File file_;
  bool is_named_ = false;
};

// Leads to what the path names in the end, which may not be there yet.
Error FollowLinks(std::string* path) {
  constexpr int kMostLinks = 40;  // as the system has it
  char target[PATH_MAX];
  for (int links = 0; links < kMostLinks; ++links) {
    const ssize_t length = readlink(path->c_str(), target, sizeof target);
    if (length < 0) return kNoError;
    if (target[0] == '/') path->clear();
    path->resize(path->rfind('/') + 1);
    path->append(target, static_cast<std::size_t>(length));
  }
  return kCannotResolveName;
}

// For a device, and for a file whose place no other can take. A process that dies meanwhile leaves
// a mixture of both contents.
Error WriteInto(const std::string& path, std::string_view content) {
  File file(open(path.c_str(), O_WRONLY | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
  if (!file.is_open()) return TranslatePathErrno(errno, path.c_str());
  fcntl(file.descriptor(), F_SETFL, 0);  // only the opening mustn't wait
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  const bool is_file = S_ISREG(status.st_mode);
  // A full disk must show before anything is overwritten.
  const auto size = static_cast<off_t>(content.size());
  if (is_file && fallocate(file.descriptor(), FALLOC_FL_KEEP_SIZE, 0, size) != 0) {
    if (const LastError error; error.number() == kDiskFull) return error.number();
  }
  std::size_t written;
  if (const Error error = file.Write(content.data(), content.size(), &written)) return error;
  if (!is_file) return kNoError;
  if (const Error error = file.SetSize(content.size())) return error;
  return file.Flush();
}

}  // namespace

Error ReadWholeFile(std::u16string_view path, std::string* content) {
  File file;
  if (const Error error = file.Open(path, kAccessRead | kShareAll, kOpenExisting)) return error;
  constexpr std::size_t kStep = 1 << 16;
  content->clear();
  for (;;) {
    const std::size_t length = content->size();
    content->resize(length + kStep);
    std::size_t read = 0;
    const Error error = file.Read(content->data() + length, kStep, &read);
    content->resize(length + read);
    if (error || read == 0) return error;
  }
}

Error ReplaceFile(std::u16string_view path, std::string_view content) {
  std::string named;
  if (const Error error = NativePath(path, &named)) return error;
  struct stat former;
  const bool exists = stat(named.c_str(), &former) == 0;
  if (!exists && errno != ENOENT) return TranslatePathErrno(errno, named.c_str());
  if (exists && faccessat(AT_FDCWD, named.c_str(), W_OK, AT_EACCESS) != 0) {
    return LastError().number();
  }
  const WriteSignalsHeld signal;
  if (exists && !S_ISREG(former.st_mode)) {
    return S_ISCHR(former.st_mode) ? WriteInto(named, content) : kAccessDenied;
  }

  std::string target = named;
  if (const Error error = FollowLinks(&target)) return error;
  // A link of the system's to an open file may lead to one that has no name.
  if (exists && access(target.c_str(), F_OK) != 0) return WriteInto(named, content);
  Draft draft(target);
  Error error = draft.Write(content);
  if (!error) error = draft.Publish();
  const bool is_refused = error == kAccessDenied || error == kWriteProtected || error == kBusy;
  return exists && is_refused ? WriteInto(target, content) : error;
}

}  // namespace oxu::platform
