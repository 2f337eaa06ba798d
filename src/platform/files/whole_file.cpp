#include "platform/files/whole_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>

#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"
#include "platform/files/access_rights.h"
#include "platform/files/file_at.h"
#include "platform/files/folder.h"
#include "platform/files/path.h"

namespace oxu::platform {
namespace {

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
  const WriteSignalsHeld signals;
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
  const auto may = [](const std::string& file, int right) {
    return LookUp(AT_FDCWD, file.c_str(), [&] {
             return faccessat(AT_FDCWD, file.c_str(), right, AT_EACCESS);
           }) == 0;
  };
  struct stat former;
  const bool exists =
      LookUp(AT_FDCWD, named.c_str(), [&] { return stat(named.c_str(), &former); }) == 0;
  if (!exists && errno != ENOENT) return TranslatePathErrno(errno, named.c_str());
  if (exists && !may(named, W_OK)) return LastError().number();
  if (exists && !S_ISREG(former.st_mode)) {
    return S_ISCHR(former.st_mode) ? WriteInto(named, content) : kAccessDenied;
  }

  std::string target = named;
  if (const Error error = FollowLinks(&target)) return error;
  // A link of the system's to an open file may lead to one that has no name.
  if (exists && !may(target, F_OK)) return WriteInto(named, content);
  const auto keep_rights = [&](File& made) {
    File model;
    const auto open_it = [&](std::uint32_t access) {
      return OpenFileAt(AT_FDCWD, target.c_str(), access, kOpenExisting, kOptionNoWaiting, &model);
    };
    Error error = open_it(kAccessRead | kShareAll);
    if (error) error = open_it(0);  // one that can't be read still tells its facts
    if (error) return error == kFileNotFound ? kNoError : error;
    return CopyAccessRights(model, made) ? kAccessDenied : kNoError;
  };
  const std::size_t name = target.rfind('/') + 1;
  Folder folder;
  Error error = folder.Open(WidePath(target.substr(0, name)), Folder::Links::kFollow);
  if (!error) error = folder.ReplaceFile(WidePath(target.substr(name)), content, keep_rights);
  const bool is_refused = error == kAccessDenied || error == kWriteProtected || error == kBusy;
  return exists && is_refused ? WriteInto(target, content) : error;
}

}  // namespace oxu::platform
