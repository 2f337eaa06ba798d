#include "platform/files/private_folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "platform/errors/native_error.h"
#include "platform/files/file.h"
#include "platform/files/ownership.h"
#include "platform/files/path.h"

namespace oxu::platform {

Error MakeFolderPrivate(std::u16string_view path) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  while (native.ends_with('/')) native.pop_back();  // or a link would be followed
  const File folder(open(native.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!folder.is_open()) return TranslatePathErrno(errno, native.c_str());

  if (fchmod(folder.descriptor(), S_IRWXU) != 0) return LastError().number();
  for (const char* list : {"system.posix_acl_access", "system.posix_acl_default"}) {
    if (fremovexattr(folder.descriptor(), list) != 0 && errno != ENODATA && errno != ENOTSUP) {
      return LastError().number();
    }
  }
  const uid_t user = FileUser();
  struct stat status;
  const bool is_users = GiveFile(folder, user, FileGroup()) &&
                        fstat(folder.descriptor(), &status) == 0 && status.st_uid == user;
  return is_users ? kNoError : kAccessDenied;
}

}  // namespace oxu::platform
