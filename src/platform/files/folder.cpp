/*
 * Works on files by their plain names inside one open folder, whose descriptor remains the
 * starting point even if the folder is renamed. Open chooses it, with or without following links,
 * and keeps that choice for OpenFile. The methods here that take a name let NativeName refuse what
 * would lead out of the folder, before the name and the descriptor go to the system.
 */
#include "platform/files/folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"
#include "platform/files/draft.h"
#include "platform/files/file_at.h"
#include "platform/files/path.h"

namespace oxu::platform {
namespace {

// O_PATH is enough to look names up and needs no right to read the folder.
constexpr int kOpenFolder = O_PATH | O_DIRECTORY | O_CLOEXEC;

// Goes from folder to folder and fails at the first link.
Error OpenWithoutLinks(const char* path, File* opened) {
  File folder(open(path[0] == '/' ? "/" : ".", kOpenFolder));
  // Slashes in a row count as one: "/a//b/" opens "/", then "a", then "b", and ends as nothing
  // follows.
  while (*(path += std::strspn(path, "/")) != 0) {
    const std::string name(path, std::strcspn(path, "/"));
    path += name.size();
    // With O_PATH, O_NOFOLLOW opens the link itself instead of failing. The check is then made on
    // the very thing that the next step starts from.
    File next(openat(folder.descriptor(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!next.is_open() || fstat(next.descriptor(), &status) != 0) return LastError().number();
    if (S_ISLNK(status.st_mode)) return kAccessDenied;
    if (!S_ISDIR(status.st_mode)) return kPathNotFound;
    folder = std::move(next);
  }
  *opened = std::move(folder);
  return kNoError;
}

Error NativeName(std::u16string_view name, std::string* native) {
  const Error error = NativePath(name, native);
  // Looks at the converted name, as that is what the system gets. "a/b" and ".." are both refused.
  const bool leads_out = native->find('/') != native->npos || *native == "." || *native == "..";
  return error || leads_out ? kInvalidName : kNoError;
}

}  // namespace

Error Folder::Open(std::u16string_view path, Links links) {
  File opened;
  std::string native;
  Error error = path.empty() ? kNoError : NativePath(path, &native);
  // An empty path stands for the current folder.
  if (native.empty()) native = ".";
  if (!error && links == Links::kRefuse) {
    error = OpenWithoutLinks(native.c_str(), &opened);
  } else if (!error) {
    opened = File(open(native.c_str(), kOpenFolder));
    if (!opened.is_open()) error = LastError().number();
  }
  folder_ = std::move(opened);
  refuses_links_ = links == Links::kRefuse;
  return error == kFileNotFound ? kPathNotFound : error;
}

Error Folder::OpenFile(std::u16string_view name, std::uint32_t access, std::uint32_t disposition,
                       std::uint32_t options, File* file) const {
  std::string native;
  if (const Error error = NativeName(name, &native)) return error;
  options |= kOptionNoWaiting;
  if (refuses_links_) options |= kOptionNoLinks;
  return OpenFileAt(descriptor(), native.c_str(), access, disposition, options, file);
}

Error Folder::ReplaceFile(std::u16string_view name, std::string_view content,
                          const std::function<Error(File&)>& give_rights) const {
  std::string native;
  if (const Error error = NativeName(name, &native)) return error;
  // Declared before the draft, so it lasts until the draft's destructor has run.
  const WriteSignalsHeld signals;
  // The draft keeps only a reference to `native`, which must outlive it.
  Draft draft(descriptor(), native);
  Error error = draft.Create();
  // Rights come before content, so nobody sees the content under other rights.
  if (!error) error = give_rights(draft.file());
  std::size_t written;
  if (!error) error = draft.file().Write(content.data(), content.size(), &written);
  return error ? error : draft.Publish();
}

Error Folder::GetInformation(std::u16string_view name, FileInformation* information) const {
  std::string native;
  if (const Error error = NativeName(name, &native)) return error;
  return ReadFileFacts(descriptor(), native.c_str(), information);
}

Error Folder::RenameFile(std::u16string_view from, std::u16string_view to,
                         Existing existing) const {
  std::string old_name;
  std::string new_name;
  if (const Error error = NativeName(from, &old_name)) return error;
  if (const Error error = NativeName(to, &new_name)) return error;
  return RenameFileAt(descriptor(), old_name.c_str(), new_name.c_str(), existing);
}

Error Folder::DeleteFile(std::u16string_view name) const {
  std::string native;
  if (const Error error = NativeName(name, &native)) return error;
  // Flags of 0 make it refuse folders.
  return unlinkat(descriptor(), native.c_str(), 0) == 0 ? kNoError : LastError().number();
}

}  // namespace oxu::platform
