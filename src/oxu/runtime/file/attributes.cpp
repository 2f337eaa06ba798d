/*
 * Answers questions about a path from a single query to the platform, turning its errors into
 * results and filling the output only on success. IsExists and IsDirectory answer no with sFalse,
 * which is a success code, so callers must compare with sOk.
 */
#include "oxu/runtime/file/attributes.h"

namespace oxu::filesystem {

FileAttributesData::FileAttributesData(const platform::FileInformation& information)
    : size(information.size),
      creation_time{information.creation_time},
      last_write_time{information.last_write_time},
      last_access_time{information.last_access_time},
      attributes(information.attributes) {}

result_t GetAttributes(wstring_view_t path, std::uint32_t* attributes) {
  platform::FileInformation information;
  const result_t result = Win32ErrorToResult(platform::GetFileInformation(path, &information));
  if (Succeeded(result)) *attributes = information.attributes;
  return result;
}

result_t GetAttributesData(wstring_view_t path, FileAttributesData* data) {
  platform::FileInformation information;
  const result_t result = Win32ErrorToResult(platform::GetFileInformation(path, &information));
  if (Succeeded(result)) *data = FileAttributesData(information);
  return result;
}

result_t IsExists(wstring_view_t path) {
  std::uint32_t attributes;
  const result_t result = GetAttributes(path, &attributes);
  // Only these two failures mean that nothing is there. Others, such as denied access, leave the
  // question open and are passed on.
  return result == eFileNotFound || result == ePathNotFound ? sFalse : result;
}

result_t IsDirectory(wstring_view_t path) {
  std::uint32_t attributes;
  const result_t result = GetAttributes(path, &attributes);
  if (Failed(result)) return result;
  const std::uint32_t kind =
      attributes & (platform::kAttributeDirectory | platform::kAttributeReparsePoint);
  // A link to a folder can have both bits set, and then differs from the directory bit alone.
  return kind == platform::kAttributeDirectory ? sOk : sFalse;
}

}  // namespace oxu::filesystem
