/*
 * Each operation reduces the given path to its file name and applies it to the one folder handle
 * that Open has set, then turns the platform error into a result_t. Open must therefore succeed
 * first, and the directory part of later paths is not compared with the opened folder.
 */
#include "filesystem_services/shared_file/shared_folder.h"

#include "filesystem_services/shared_file/shared_file_path.h"

namespace oxu {

result_t SharedFolder::Open(const wstring_t& path) {
  return Win32ErrorToResult(folder_.Open(DirectoryOf(path), platform::Folder::Links::kRefuse));
}

result_t SharedFolder::OpenFile(const wstring_t& path, std::uint32_t access,
                                std::uint32_t disposition, filesystem::File* file) const {
  return Win32ErrorToResult(
      folder_.OpenFile(FileNameOf(path), access, disposition, 0, &file->system()));
}

result_t SharedFolder::OpenForReading(const wstring_t& path, filesystem::File* file) const {
  // Sharing everything keeps a reader from blocking a writer who renames or deletes the file
  // meanwhile.
  return OpenFile(path, platform::kAccessRead | platform::kShareAll, platform::kOpenExisting, file);
}

result_t SharedFolder::Replace(
    const wstring_t& path, byte_range_t contents,
    const std::function<platform::Error(platform::File&)>& give_rights) const {
  // Only a view of the caller's bytes, with an explicit length, so zero bytes in the contents do
  // not end it.
  const std::string_view bytes(reinterpret_cast<const char*>(contents.begin()), contents.size());
  return Win32ErrorToResult(folder_.ReplaceFile(FileNameOf(path), bytes, give_rights));
}

result_t SharedFolder::GetLastWriteTime(const wstring_t& path, std::uint64_t* time) const {
  platform::FileInformation information;
  const platform::Error error = folder_.GetInformation(FileNameOf(path), &information);
  *time = information.last_write_time;
  return Win32ErrorToResult(error);
}

result_t SharedFolder::Rename(const wstring_t& from, const wstring_t& to) const {
  // Both names are resolved in the opened folder, so a different directory in `to` would be
  // ignored, not moved to.
  return Win32ErrorToResult(
      folder_.RenameFile(FileNameOf(from), FileNameOf(to), platform::Existing::kReplace));
}

result_t SharedFolder::Delete(const wstring_t& path) const {
  return Win32ErrorToResult(folder_.DeleteFile(FileNameOf(path)));
}

}  // namespace oxu
