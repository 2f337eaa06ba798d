/*
 * Brings errno values into the one numbering of this folder. A switch does the plain translation;
 * for a path that wasn't found, the file system is asked once more, and LastError reads errno in
 * its constructor, so that later calls on the thread can't change its answer.
 */
#include "platform/errors/error.h"

#include <sys/stat.h>

#include <string>
#include <string_view>

#include "platform/errors/native_error.h"

namespace oxu::platform {

Error TranslateErrno(int native) {
  switch (native) {
    case 0:
      return kNoError;
    case ENOENT:
      return kFileNotFound;
    case ENOTDIR:
      return kPathNotFound;
    case EACCES:
    case EPERM:
    case EISDIR:
      return kAccessDenied;
    case EBADF:
      return kInvalidHandle;
    case ENOMEM:
      return kNotEnoughMemory;
    case EXDEV:
      return kNotSameDevice;
    case EROFS:
      return kWriteProtected;
    case EAGAIN:
    case ETXTBSY:
      return kSharingViolation;
    case ENOSYS:
    case EOPNOTSUPP:
    case ENOTTY:
      return kNotSupported;
    case EINVAL:
      return kInvalidParameter;
    case EPIPE:
      return kBrokenPipe;
    case ENOSPC:
    case EDQUOT:
      return kDiskFull;
    case ENAMETOOLONG:
      return kInvalidName;
    case ENOTEMPTY:
      return kDirectoryNotEmpty;
    case EBUSY:
      return kBusy;
    case EEXIST:
      return kAlreadyExists;
    case EFBIG:
    case EOVERFLOW:
      return kFileTooLarge;
    case ECANCELED:
      return kOperationAborted;
    case EIO:
      return kDeviceError;
    case EMFILE:
    case ENFILE:
    case ENOLCK:
      return kInsufficientResources;
    case ETIMEDOUT:
      return kTimeout;
    case ELOOP:
      return kCannotResolveName;
  }
  // An errno without a case of its own ends here, EINTR too.
  return kGeneralFailure;
}

Error TranslatePathErrno(int native, const char* path) {
  if (native != ENOENT) return TranslateErrno(native);
  std::string_view folder(path);
  while (folder.ends_with('/')) folder.remove_suffix(1);
  const std::size_t slash = folder.rfind('/');
  if (slash == folder.npos) return kFileNotFound;  // in the current directory
  struct stat status;
  // For "a/b/" the folder asked for is "a/". Its slash stays on: "/x" then asks for "/" and not
  // for an empty path, and a plain file in the folder's place makes stat fail, which counts as
  // kPathNotFound too.
  const bool folder_exists = stat(std::string(folder.substr(0, slash + 1)).c_str(), &status) == 0;
  return folder_exists ? kFileNotFound : kPathNotFound;
}

LastError::LastError() : number_(TranslateErrno(errno)) {}

}  // namespace oxu::platform
