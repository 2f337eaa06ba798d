// Making folders and going through them.
#pragma once

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/file/attributes.h"
#include "platform/files/directory.h"

namespace oxu::filesystem {

// Makes a folder and those above it that are missing. eInvalidPathName when a file is in the way.
// Folders that were made stay when a later one fails.
result_t CreateDirectories(wstring_view_t path);

// Stands on one entry of a folder after the other, in the system's own order:
//
//   DirectoryIterator entry;
//   for (result_t r = entry.Open(folder); r == sOk; r = entry.Next()) Use(entry.name());
//
// "." and ".." are among the entries.
class DirectoryIterator {
 public:
  // Stands on the first entry when it succeeds.
  result_t Open(wstring_view_t directory);

  // sFalse, and the entry stays, when there are no more.
  result_t Next();

  // The name alone, without the folder.
  const wstring_t& name() const { return name_; }
  result_t GetData(FileAttributesData* data) const;

 private:
  platform::DirectoryReader reader_;
  wstring_t name_;
};

}  // namespace oxu::filesystem
