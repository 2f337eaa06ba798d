#include "sqlite_loader/binding.h"

#include <oxu/runtime/exception.h>

#include "platform/errors/fault_guard.h"
#include "platform/process/own_library.h"
#include "platform/process/shared_library.h"

namespace oxu::sqlite_loader {
namespace {

constexpr char16_t kLibraryName[] = u"dblite.so";

class SqliteLoader {
 public:
  SqliteLoader() {
    std::u16string path;
    if (const platform::Error error = platform::OwnLibraryFolder(&path)) {
      throw CheckResultFailedException("Expression failed", Win32ErrorToResult(error));
    }
    path.append(u"/").append(kLibraryName);
    std::string reason;
    if (const platform::Error error = library_.Open(path, &reason)) {
      CheckResultFailedException failure("Expression failed", OsError{error});
      failure.SetProperty("oxu.loaderMessage", string_t(reason));
      throw failure;
    }

#define OXU_BIND_FUNCTION(name, failure) \
  name.address = reinterpret_cast<decltype(name.address)>(library_.Symbol(#name));
    OXU_SQLITE_FUNCTIONS(OXU_BIND_FUNCTION)
#undef OXU_BIND_FUNCTION

    platform::HandleBusErrors();
    platform::HandleSegmentationFaults();
    platform::CatchFaults([] { sqlite3_initialize(); });
  }

 private:
  platform::SharedLibrary library_;
};

}  // namespace

// Never destroyed: a host may release its storages while the process ends.
void Load() { [[gnu::used]] static const SqliteLoader* const loader = new SqliteLoader; }

bool CanReadResults() {
  return sqlite3_column_blob.address && sqlite3_column_bytes.address &&
         sqlite3_column_double.address && sqlite3_column_int64.address &&
         sqlite3_column_text.address && sqlite3_changes.address &&
         sqlite3_last_insert_rowid.address && sqlite3_get_autocommit.address;
}

}  // namespace oxu::sqlite_loader
