/*
 * Tells which file is meant by the pair of device and inode number, since the latter is unique on
 * one device only.
 */
#include "platform/files/file_identity.h"

#include <sys/stat.h>

#include <cerrno>

#include "platform/errors/native_error.h"
#include "platform/files/path.h"

namespace oxu::platform {

Error GetFileIdentity(std::u16string_view path, FileIdentity* identity) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  struct stat status;
  if (stat(native.c_str(), &status) != 0) return TranslatePathErrno(errno, native.c_str());
  *identity = {status.st_dev, status.st_ino};
  return kNoError;
}

Error GetFileIdentity(const File& file, FileIdentity* identity) {
  struct stat status;
  // Asks the descriptor, which stays with its file even when the name now leads to another.
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  *identity = {status.st_dev, status.st_ino};
  return kNoError;
}

}  // namespace oxu::platform
