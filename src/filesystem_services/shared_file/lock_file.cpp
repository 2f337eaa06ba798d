#include "filesystem_services/shared_file/lock_file.h"

#include "filesystem_services/shared_file/shared_file_trace.h"
#include "platform/files/access_rights.h"

namespace oxu {

// Making the file and holding it are two steps. Whoever takes it over between them is its owner as
// if it had been left behind, and its maker is too late.
result_t LockFile::Create() {
  filesystem::File made;
  const result_t result = folder_.OpenFile(path_, platform::kAccessRead | platform::kShareAll,
                                           platform::kCreateNew, &made);
  return TraceFailure("create", Failed(result) ? result : Hold());
}

result_t LockFile::TakeOver() {
  const result_t result = Hold();
  return result == eLocked ? result : TraceFailure("open", result);
}

void LockFile::ShareLike(const filesystem::File& data) {
  (void)platform::CopyAccessRights(data.system(),
                                   file_.system());  // not of a lock that is another user's
}

result_t LockFile::Release() {
  if (!held()) return sOk;
  const result_t result = folder_.Delete(path_);
  file_.Close();
  if (Succeeded(result) || result == eFileNotFound) return sOk;
  return TraceFailure("delete", result);
}

result_t LockFile::Hold() {
  const result_t result = folder_.OpenFile(path_, platform::kAccessRead | platform::kAccessWrite,
                                           platform::kOpenExisting, &file_);
  return result == eSharingViolation || result == eFileNotFound ? eLocked : result;
}

result_t LockFile::TraceFailure(const char* action, result_t result) const {
  if (Succeeded(result)) return result;
  SharedFileTrace(tracer_, kTraceError) << "Couldn't " << action << " lock file [" << path_
                                        << "]; error: " << ResultCodeWithText{result};
  return result == eAlreadyExists ? eLocked : result;
}

}  // namespace oxu
