#include "platform/files/access_rights.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <string>

#include "platform/errors/native_error.h"
#include "platform/files/path.h"

namespace oxu::platform {
namespace {

constexpr char kAccessList[] = "system.posix_acl_access";

Error CopyAccessList(int from, int to) {
  std::string list(XATTR_SIZE_MAX, '\0');
  const ssize_t size = fgetxattr(from, kAccessList, list.data(), list.size());
  if (size >= 0) {
    return fsetxattr(to, kAccessList, list.data(), size, 0) == 0 ? kNoError : LastError().number();
  }
  if (errno != ENODATA && errno != ENOTSUP) return LastError().number();
  fremovexattr(to, kAccessList);  // what it has inherited from its folder
  return kNoError;
}

}  // namespace

Error CopyAccessRights(const File& from, File& to) {
  struct stat model;
  if (fstat(from.descriptor(), &model) != 0) return LastError().number();
  const bool same_group = fchown(to.descriptor(), model.st_uid, model.st_gid) == 0 ||
                          fchown(to.descriptor(), static_cast<uid_t>(-1), model.st_gid) == 0;
  if (const Error error = CopyAccessList(from.descriptor(), to.descriptor())) return error;
  mode_t mode = model.st_mode & 0777;
  if (!same_group) mode &= 0707 | (mode & 07) << 3;
  return fchmod(to.descriptor(), mode) == 0 ? kNoError : LastError().number();
}

Error CheckWriteAccess(std::u16string_view path) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  if (faccessat(AT_FDCWD, native.c_str(), W_OK, AT_EACCESS) == 0) return kNoError;
  return TranslatePathErrno(errno, native.c_str());
}

}  // namespace oxu::platform
