#include "filesystem_services/io_factories/temporary_file.h"

#include <algorithm>
#include <string_view>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/file/scoped_revert_to_self.h"
#include "oxu/runtime/file/temp_path.h"
#include "oxu/runtime/value/new_guid.h"
#include "platform/files/directory.h"

namespace oxu {
namespace {

constexpr std::u16string_view kPrefix = u"VL";

bool IsTemporaryFileName(wstring_view_t name) {
  constexpr std::string_view kShape = "XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX";
  if (!name.starts_with(kPrefix)) return false;
  name.remove_prefix(kPrefix.size());
  return std::equal(name.begin(), name.end(), kShape.begin(), kShape.end(),
                    [](char16_t ch, char shape) {
                      if (shape == '-') return ch == u'-';
                      return (ch >= u'0' && ch <= u'9') || (ch >= u'A' && ch <= u'F');
                    });
}

}  // namespace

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
  path.append(kPrefix);
  const auto guid = FormatGuid(NewGuid());
  for (const char ch : std::string_view(guid)) path.push_back(ch);

  constexpr std::size_t kLongestPath = 260;
  return path.size() > kLongestPath && !filesystem::IsUncPath(path) ? eBufferTooSmall : sOk;
}

result_t TemporaryFile::Create(wstring_view_t folder) {
  const security::ScopedRevertToSelf as_process;
  // A sweep takes a new file for a left one when it comes before the lock.
  constexpr int kAttempts = 16;
  result_t result = sOk;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    path_ = folder;
    result = MakeTemporaryFileName(path_);
    if (Failed(result)) return result;
    constexpr std::uint32_t kAccess = platform::kAccessRead | platform::kAccessWrite;
    result = file_.Open(path_, kAccess, platform::kCreateNew);
    if (result != eSharingViolation) return result;
  }
  return result;
}

void TemporaryFile::Close() {
  if (!file_.IsOpen()) return;
  const security::ScopedRevertToSelf as_process;
  filesystem::DeleteFile(path_);
  file_.Close();
}

void SweepTemporaryFiles(wstring_view_t folder) {
  const security::ScopedRevertToSelf as_process;
  platform::Folder opened;
  platform::DirectoryReader entry;
  std::u16string name;
  bool more = !opened.Open(folder, platform::Folder::Links::kFollow) && !entry.Open(opened);
  while (more && !entry.Next(&name, &more) && more) {
    platform::FileInformation information;
    const bool may_be_left = IsTemporaryFileName(name) && !entry.GetInformation(&information) &&
                             information.is_own &&
                             information.attributes == platform::kAttributeNormal;
    if (!may_be_left) continue;
    platform::File left;  // not to be had while somebody uses it
    if (!opened.OpenFile(name, platform::kAccessRead, platform::kOpenExisting,
                         platform::kOptionNoLinks, &left)) {
      (void)opened.DeleteFile(name);
    }
  }
}

}  // namespace oxu
