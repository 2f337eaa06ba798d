/*
 * Opens trace files for reading and writing while others may read them, by path or within a
 * folder. For shared files both ways end in CheckOwner, which lets only the user's own files
 * through.
 */
#include "oxu/tracing/trace_file/open_trace_file.h"

#include "oxu/runtime/io/open_without_links.h"

namespace oxu {
namespace {

constexpr std::uint32_t kAccess =
    platform::kAccessRead | platform::kAccessWrite | platform::kShareRead;

// Asks the open file and not its path, so the answer is about the very file that will be written.
// On failure the file is closed, and the caller is not left with another user's file.
result_t CheckOwner(filesystem::File* file) {
  platform::FileInformation information;
  const platform::Error error = file->system().GetInformation(&information);
  if (!error && information.is_own) return sOk;
  file->Close();
  return error ? Win32ErrorToResult(error) : eAccessDenied;
}

}  // namespace

result_t OpenTraceFile(wstring_view_t path, bool shared, std::uint32_t share,
                       std::uint32_t disposition, filesystem::File* file) {
  if (!shared) return file->Open(path, kAccess | share, disposition);
  const result_t result = CreateSharedFile(kAccess, share, disposition, 0, path, file);
  return Succeeded(result) ? CheckOwner(file) : result;
}

result_t OpenTraceFile(const platform::Folder& folder, wstring_view_t name, bool shared,
                       std::uint32_t share, std::uint32_t disposition, filesystem::File* file) {
  const platform::Error error =
      folder.OpenFile(name, kAccess | share, disposition, 0, &file->system());
  if (error) return Win32ErrorToResult(error);
  return shared ? CheckOwner(file) : sOk;
}

}  // namespace oxu
