#include "platform/files/secret_file.h"

#include <pwd.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <vector>

#include "platform/errors/native_error.h"
#include "platform/files/path.h"

namespace oxu::platform {
namespace {

// The user's own home, also when a program was started with the environment of another user.
std::string Home() {
  std::vector<char> buffer(1024);
  passwd entry;
  passwd* found = nullptr;
  while (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) == ERANGE) {
    buffer.resize(buffer.size() * 2);
  }
  if (found && found->pw_dir) return found->pw_dir;
  const char* const home = secure_getenv("HOME");
  return home ? home : "";
}

}  // namespace

Error UserDataFolder(std::u16string* path) {
  if (const char* folder = secure_getenv("XDG_DATA_HOME"); folder && folder[0] == '/') {
    *path = WidePath(folder);
    return kNoError;
  }
  const std::string home = Home();
  if (home.empty() || home[0] != '/') return kPathNotFound;
  *path = WidePath(home + "/.local/share");
  return kNoError;
}

Error CheckSecrecy(const File& file) {
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  const bool trusted = status.st_uid == geteuid() || status.st_uid == 0;
  const bool open_to_others = status.st_mode & (S_IWGRP | S_IRWXO);
  return S_ISREG(status.st_mode) && trusted && !open_to_others ? kNoError : kAccessDenied;
}

}  // namespace oxu::platform
