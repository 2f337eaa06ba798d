#include "platform/files/whole_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/memory/random.h"

namespace oxu::platform {
namespace {

constexpr char kOpenFiles[] = "/proc/self/fd/";

// New content on its way to a path. It has no name until it is whole, where the file system allows
// that, so that a process that dies meanwhile leaves nothing behind.
class Draft {
 public:
  explicit Draft(std::string path)
      : path_(std::move(path)), folder_(path_, 0, path_.rfind('/') + 1) {
    if (folder_.empty()) folder_ = "./";
    std::uint64_t unique;
    RandomBytes(&unique, sizeof unique);
    char digits[16];
    name_ = path_ + '.';
    name_.append(digits, std::to_chars(std::begin(digits), std::end(digits), unique, 16).ptr);
  }
  ~Draft() {
    if (is_named_) unlink(name_.c_str());
  }

  Error Write(std::string_view content) {
    if (access(kOpenFiles, X_OK) == 0) {  // there it gets its name
      file_ = File(open(folder_.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    }
    if (!file_.is_open()) {
      file_ = File(open(name_.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600));
      if (!file_.is_open()) return TranslatePathErrno(errno, name_.c_str());
      is_named_ = true;
    }
    struct stat former;
    if (stat(path_.c_str(), &former) == 0) {
      KeepOwner(former);
      if (fchmod(file_.descriptor(), former.st_mode & 0777) != 0) return LastError().number();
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
    File folder(open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return folder.is_open() ? folder.Flush() : LastError().number();
  }

 private:
  // As far as this user may: only a privileged one gives files away, others can keep the group.
  bool KeepOwner(const struct stat& former) {
    return fchown(file_.descriptor(), former.st_uid, former.st_gid) == 0 ||
           fchown(file_.descriptor(), static_cast<uid_t>(-1), former.st_gid) == 0;
  }

  const std::string path_;
  std::string folder_;
  std::string name_;  // beside the path, and nobody else's
  File file_;
  bool is_named_ = false;
};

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
    if (error || read < kStep) return error;
  }
}

Error ReplaceFile(std::u16string_view path, std::string_view content) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  if (char* const target = realpath(native.c_str(), nullptr)) {
    native = target;
    std::free(target);
    if (access(native.c_str(), W_OK) != 0) return LastError().number();
  }
  const WriteSignalsHeld signal;
  Draft draft(std::move(native));
  if (const Error error = draft.Write(content)) return error;
  return draft.Publish();
}

}  // namespace oxu::platform
