// Folders.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "platform/error.h"
#include "platform/file.h"

namespace oxu::platform {

// Makes one folder; its parent must exist (kPathNotFound).
Error CreateDirectory(std::u16string_view path);

// kDirectoryNotEmpty when something is left in it.
Error RemoveDirectory(std::u16string_view path);

Error CurrentDirectory(std::u16string* path);

// Goes through the names of a folder in the system's own order; "." and ".." are among them.
class DirectoryReader {
 public:
  struct Entry {
    std::u16string name;
    FileInformation information;  // all zero when the entry vanished meanwhile
  };

  DirectoryReader() = default;
  DirectoryReader(DirectoryReader&& other) noexcept
      : directory_(std::exchange(other.directory_, nullptr)) {}
  DirectoryReader& operator=(DirectoryReader&& other) noexcept {
    std::swap(directory_, other.directory_);
    return *this;
  }
  ~DirectoryReader() { Close(); }

  Error Open(std::u16string_view path);
  void Close();
  bool is_open() const { return directory_ != nullptr; }

  // Stores the next entry and sets `more`; at the end `more` is false and the entry untouched.
  Error Next(Entry* entry, bool* more);

 private:
  void* directory_ = nullptr;
};

}  // namespace oxu::platform
