/*
 * Makes folders, finds the current and the temporary one, and lists the names in a folder. Paths
 * go through NativePath before a system call, and what the system answers comes back through
 * WidePath. A reader holds one directory stream: Open fills it, Next moves it on and remembers the
 * entry, and GetInformation asks about that entry, so it needs a Next that gave a name.
 */
#include "platform/files/directory.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>

#include "platform/errors/native_error.h"
#include "platform/files/file_at.h"
#include "platform/files/path.h"

namespace oxu::platform {

Error CreateDirectory(std::u16string_view path) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  if (mkdir(native.c_str(), 0700) == 0) return kNoError;
  // The last name is meant to be missing, so ENOENT speaks of the way to it.
  return errno == ENOENT ? kPathNotFound : TranslateErrno(errno);
}

Error CurrentDirectory(std::u16string* path) {
  std::string native(256, '\0');
  // ERANGE means that the buffer is too small, so it grows from 256 to 512, 1024 and so on. Other
  // errors end the loop.
  while (!getcwd(native.data(), native.size())) {
    if (errno != ERANGE) return LastError().number();
    native.resize(native.size() * 2);
  }
  *path = WidePath(native.c_str());
  return kNoError;
}

Error TemporaryDirectory(std::u16string* path) {
  // A program that runs with more rights than its caller doesn't believe the caller's variables.
  const char* const named = secure_getenv("TMPDIR");
  char real[PATH_MAX];
  if (!realpath(named && *named ? named : "/tmp", real)) {
    return errno == ENOENT ? kPathNotFound : TranslateErrno(errno);
  }
  *path = WidePath(real);
  return kNoError;
}

Error DirectoryReader::Open(std::u16string_view path) {
  // The swap below hands the old stream to this local, whose destructor closes it.
  DirectoryReader opened;
  std::string native;
  Error error = NativePath(path, &native);
  if (!error) {
    opened.directory_ = opendir(native.c_str());
    if (!opened.directory_) error = TranslatePathErrno(errno, native.c_str());
  }
  *this = std::move(opened);
  return error;
}

Error DirectoryReader::Open(const Folder& folder) {
  Close();
  // A Folder is opened with O_PATH, which can't list names. This descriptor can.
  const int names = openat(folder.descriptor(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (names >= 0) directory_ = fdopendir(names);
  return directory_ ? kNoError : LastError().number();
}

void DirectoryReader::Close() {
  if (directory_) closedir(static_cast<DIR*>(directory_));
  directory_ = nullptr;
  entry_ = nullptr;
}

Error DirectoryReader::Next(std::u16string* name, bool* more) {
  if (!directory_) return kInvalidHandle;
  // readdir returns null at the end and on failure alike. Only errno tells them apart, and success
  // doesn't clear it.
  errno = 0;
  const dirent* const entry = readdir(static_cast<DIR*>(directory_));
  if (!entry && errno != 0) return LastError().number();
  *more = entry != nullptr;
  // The name lies in the stream's own memory and is good until the next readdir or closedir, which
  // is why Close forgets it.
  entry_ = entry ? entry->d_name : nullptr;
  if (entry) *name = WidePath(entry_);
  return kNoError;
}

Error DirectoryReader::GetInformation(FileInformation* information) const {
  if (!entry_) return kInvalidHandle;
  return ReadFileFacts(dirfd(static_cast<DIR*>(directory_)), entry_, information);
}

}  // namespace oxu::platform
