/*
 * Keeps new content aside and moves it over the target only when it is complete. Create opens a
 * file without a name or, where that fails, one with a random name; the caller fills it, and
 * Publish flushes it, names it if needed, renames it and flushes the folder. An empty name_ tells
 * the destructor that there is nothing to remove.
 */
#include "platform/files/draft.h"

#include <fcntl.h>
#include <unistd.h>

#include <cinttypes>
#include <cstdint>
#include <cstdio>

#include "platform/errors/native_error.h"
#include "platform/files/file_at.h"
#include "platform/memory/random.h"

namespace oxu::platform {
namespace {

constexpr char kOpenFiles[] = "/proc/self/fd/";

}  // namespace

Draft::~Draft() {
  if (!name_.empty()) unlinkat(folder_, name_.c_str(), 0);
}

Error Draft::Create() {
  // Without /proc a nameless file couldn't be linked into the folder later, so it gets a name at
  // once.
  if (faccessat(AT_FDCWD, kOpenFiles, X_OK, AT_EACCESS) == 0) {  // there it gets its name
    file_ = File(openat(folder_, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
  }
  return file_.is_open() ? kNoError : TakeName();
}

Error Draft::Publish() {
  // The content goes first: after a crash the new name must not lead to half a file.
  if (const Error error = file_.Flush()) return error;
  if (name_.empty()) {
    if (const Error error = TakeName()) return error;
  }
  if (const Error error =
          RenameFileAt(folder_, name_.c_str(), target_.c_str(), Existing::kReplace)) {
    return error;
  }
  // The name is gone with the rename, so the destructor must not unlink it.
  name_.clear();
  File folder(openat(folder_, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder.is_open()) {
    if (const Error error = folder.Flush(); error != kInvalidParameter) return error;
  }
  // One that can't be read, or not be flushed alone, reaches it with all else.
  return syncfs(file_.descriptor()) == 0 ? kNoError : LastError().number();
}

Error Draft::TakeName() {
  std::uint64_t unique;
  RandomBytes(&unique, sizeof unique);
  char name[32];
  std::snprintf(name, sizeof name, ".oxu-%016" PRIx64 ".draft", unique);
  if (file_.is_open()) {
    const std::string open_file = kOpenFiles + std::to_string(file_.descriptor());
    // The entry in /proc is itself a link; the flag makes the call name the file behind it.
    if (linkat(AT_FDCWD, open_file.c_str(), folder_, name, AT_SYMLINK_FOLLOW) != 0) {
      return LastError().number();
    }
  } else {
    // O_EXCL turns a name that is taken into an error, so no foreign file is opened.
    file_ = File(openat(folder_, name, O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600));
    if (!file_.is_open()) return LastError().number();
  }
  name_ = name;
  return kNoError;
}

}  // namespace oxu::platform
