// A private copy of a database file, so that the file itself can be replaced while it is in use.
#pragma once

#include <oxu/runtime/text/basic_string.h>

#include "oxu/runtime/file/file.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::drives {

// The file is locked while the object lives, and is deleted with it.
class DatabaseCopy {
 public:
  DatabaseCopy() = default;
  DatabaseCopy(const DatabaseCopy&) = delete;
  DatabaseCopy& operator=(const DatabaseCopy&) = delete;
  ~DatabaseCopy();

  // Once. `folder` ends with a separator. The copy lies there too, or in the system's temporary
  // folder when it may not.
  result_t Make(const wstring_t& folder, wstring_view_t name, TracerRef tracer);

  const wstring_t& path() const { return path_; }

 private:
  result_t CreateIn(const wstring_t& folder, TracerRef tracer);
  result_t Fill(filesystem::File& source);

  filesystem::File file_;
  wstring_t path_;
};

// Deletes the copies that nobody holds: those of processes that were killed.
void RemoveTempDatabases(const wstring_t& folder);

}  // namespace oxu::drives
