#include "sqlite_loader/binding.h"

#include <mutex>

#include <oxu/runtime/exception.h>

#include "platform/errors/fault_guard.h"
#include "platform/process/own_library.h"
#include "platform/process/process_wide.h"
#include "platform/process/shared_library.h"
#include "platform/sqlite_calls/sqlite_calls.h"

namespace oxu::sqlite_loader {
namespace {

constexpr char16_t kLibraryName[] = u"dblite.so";

struct Loading {
  std::mutex mutex;
  bool is_done = false;
};

// A forked process loads it anew: what it has inherited takes the parent's files and locks for its
// own, and may have been in the middle of a call.
constinit platform::SharedLibrary* library = nullptr;

}  // namespace

void Load() {
  auto& [mutex, is_done] = platform::ProcessWide<Loading>();
  const std::lock_guard lock(mutex);
  if (is_done) return;
  std::u16string path;
  if (const platform::Error error = platform::OwnLibraryFolder(&path)) {
    throw CheckResultFailedException("Expression failed", Win32ErrorToResult(error));
  }
  path.append(u"/").append(kLibraryName);
  if (!library) library = new platform::SharedLibrary;
  std::string reason;
  if (const platform::Error error = library->Open(path, &reason)) {
    CheckResultFailedException failure("Expression failed", OsError{error});
    failure.SetProperty("oxu.loaderMessage", string_t(reason));
    throw failure;
  }

#define OXU_BIND_FUNCTION(name, failure) \
  name.address = reinterpret_cast<decltype(name.address)>(library->Symbol(#name));
  OXU_SQLITE_FUNCTIONS(OXU_BIND_FUNCTION)
#undef OXU_BIND_FUNCTION

  platform::HandleBusErrors();
  platform::HandleSegmentationFaults();
  platform::CatchFaults([] {
    sqlite3_initialize();
    platform::ReplaceSystemCalls(sqlite3_vfs_find(nullptr));
  });
  is_done = true;
}

bool CanReadResults() {
  return sqlite3_column_blob.address && sqlite3_column_bytes.address &&
         sqlite3_column_double.address && sqlite3_column_int64.address &&
         sqlite3_column_text.address && sqlite3_changes.address &&
         sqlite3_last_insert_rowid.address && sqlite3_get_autocommit.address;
}

}  // namespace oxu::sqlite_loader
