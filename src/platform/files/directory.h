// Folders.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "platform/errors/error.h"
#include "platform/files/file.h"
#include "platform/files/folder.h"

namespace oxu::platform {

// Makes one folder; its parent must exist (kPathNotFound).
Error CreateDirectory(std::u16string_view path);

Error CurrentDirectory(std::u16string* path);

// Where temporary files go: the folder that the variable TMPDIR names, else /tmp. It is told by its
// real path, free of links. kPathNotFound when there is none.
Error TemporaryDirectory(std::u16string* path);

// Goes through the names of a folder in the system's own order; "." and ".." are among them.
class DirectoryReader {
 public:
  DirectoryReader() = default;
  DirectoryReader(DirectoryReader&& other) noexcept { *this = std::move(other); }
  DirectoryReader& operator=(DirectoryReader&& other) noexcept {
    std::swap(directory_, other.directory_);
    std::swap(entry_, other.entry_);
    return *this;
  }
  ~DirectoryReader() { Close(); }

  // The folder that was read before is closed after the call, also when it fails.
  Error Open(std::u16string_view path);
  Error Open(const Folder& folder);
  void Close();
  bool is_open() const { return directory_ != nullptr; }

  // Stores the next name, or sets `more` to false at the end.
  Error Next(std::u16string* name, bool* more);

  // The facts of the entry that Next gave last, as GetFileInformation tells them.
  Error GetInformation(FileInformation* information) const;

 private:
  void* directory_ = nullptr;
  const char* entry_ = nullptr;
};

}  // namespace oxu::platform
