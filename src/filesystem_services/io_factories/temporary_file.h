// Files that only this process uses, and only while it runs.
//
// The file has a name that can't be guessed, and its owner alone may open it. Whoever the calling
// thread acts for, it belongs to the process.
#pragma once

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/file/file.h"

namespace oxu {

class TemporaryFile {
 public:
  TemporaryFile() = default;
  TemporaryFile(const TemporaryFile&) = delete;
  ~TemporaryFile() { Close(); }

  // Makes a new file in `folder`; an empty one stands for the system's own. ePathNotFound when the
  // folder is missing, or a link. Nothing may be open.
  result_t Create(wstring_view_t folder);

  // Deletes the file.
  void Close();

  filesystem::File& file() { return file_; }
  const filesystem::File& file() const { return file_; }

 private:
  filesystem::File file_;
  wstring_t path_;
};

// Turns a folder into the path of a new temporary file there. An empty one becomes the system's
// folder first. eBufferTooSmall for a path of more than 260 characters, unless it is a UNC path.
result_t MakeTemporaryFileName(wstring_t& path);

}  // namespace oxu
