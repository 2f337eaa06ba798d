#include "oxu/runtime/file/temp_path.h"

#include "oxu/runtime/file/path.h"
#include "platform/files/directory.h"

namespace oxu::filesystem {

result_t GetTempPath(wstring_t& path) {
  std::u16string folder;
  if (const platform::Error error = platform::TemporaryDirectory(&folder)) {
    return Win32ErrorToResult(error);
  }
  path = folder;
  EnsureTrailingSeparator(path);
  return sOk;
}

}  // namespace oxu::filesystem
