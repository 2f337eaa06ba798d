// The right to change a shared file.
//
// It belongs to whoever has the file that now bears the lock's name open without sharing, and so
// ends with his process. Only he deletes that file: one that nobody holds tells of a writer who
// died.
#pragma once

#include <oxu/runtime/text/basic_string.h>

#include "filesystem_services/shared_file/shared_folder.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

class LockFile {
 public:
  // Holds nothing yet. The folder and the path must outlive it.
  LockFile(TracerRef tracer, const SharedFolder& folder, const wstring_t& path)
      : tracer_(tracer), folder_(folder), path_(path) {}
  LockFile(const LockFile&) = delete;
  LockFile& operator=(const LockFile&) = delete;
  ~LockFile() { Release(); }

  // eLocked when there is a lock file already.
  result_t Create();
  // Of a file that is there. eLocked when another holds it, or has just deleted it.
  result_t TakeOver();

  // Lets those who may open `data` take the lock over when this process dies.
  void ShareLike(const filesystem::File& data);

  // Deletes the file, if it is held.
  result_t Release();
  // Lets go of the file and leaves it for the next one to find.
  void Abandon() { file_.Close(); }

  bool held() const { return file_.IsOpen(); }

 private:
  result_t Hold();
  result_t TraceFailure(const char* action, result_t result) const;

  const TracerRef tracer_;
  const SharedFolder& folder_;
  const wstring_t& path_;
  filesystem::File file_;
};

}  // namespace oxu
