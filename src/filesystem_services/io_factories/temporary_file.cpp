#include "filesystem_services/io_factories/temporary_file.h"

#include <string_view>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/file/scoped_revert_to_self.h"
#include "oxu/runtime/file/temp_path.h"
#include "oxu/runtime/value/new_guid.h"

namespace oxu {

result_t MakeTemporaryFileName(wstring_t& path) {
  if (path.empty()) {
    if (const result_t result = filesystem::GetTempPath(path); Failed(result)) return result;
  }
  // A link with a separator after it would pass for the folder that it leads to.
  wstring_view_t folder = path;
  while (folder.size() > 1 && filesystem::IsSeparator(folder.back())) folder.remove_suffix(1);
  const result_t result = filesystem::IsDirectory(folder);
  if (result == sFalse || result == eFileNotFound) return ePathNotFound;
  if (Failed(result)) return result;

  filesystem::EnsureTrailingSeparator(path);
  path.append(u"VL");
  const auto guid = FormatGuid(NewGuid());
  for (const char ch : std::string_view(guid)) path.push_back(ch);

  constexpr std::size_t kLongestPath = 260;
  return path.size() > kLongestPath && !filesystem::IsUncPath(path) ? eBufferTooSmall : sOk;
}

result_t TemporaryFile::Create(wstring_view_t folder) {
  const security::ScopedRevertToSelf as_process;
  path_ = folder;
  if (const result_t result = MakeTemporaryFileName(path_); Failed(result)) return result;
  return file_.Open(path_, platform::kAccessRead | platform::kAccessWrite, platform::kCreateNew);
}

void TemporaryFile::Close() {
  if (!file_.IsOpen()) return;
  const security::ScopedRevertToSelf as_process;
  filesystem::DeleteFile(path_);
  file_.Close();
}

}  // namespace oxu
