/*
 * Names and opens temporary files that vanish by themselves. OpenTemporaryFile has the name made,
 * creates the file as the process and removes the name while the file is open, so the data lasts
 * as long as the handle.
 */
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
  // The GUID is ASCII, so its characters can be widened one by one.
  for (const char ch : std::string_view(guid)) path.push_back(ch);

  constexpr std::size_t kLongestPath = 260;
  return path.size() > kLongestPath && !filesystem::IsUncPath(path) ? eBufferTooSmall : sOk;
}

result_t OpenTemporaryFile(wstring_view_t folder, filesystem::File& file) {
  const security::ScopedRevertToSelf as_process;
  wstring_t path(folder);
  result_t result = MakeTemporaryFileName(path);
  if (Succeeded(result)) {
    // kCreateNew fails if the name is taken, so a file or link already there is never opened.
    result = file.Open(path, platform::kAccessRead | platform::kAccessWrite, platform::kCreateNew);
  }
  if (Succeeded(result)) filesystem::DeleteFile(path);
  return result;
}

}  // namespace oxu
