#include "platform/whole_file.h"

#include <sys/stat.h>

#include <charconv>
#include <cstdint>
#include <iterator>

#include "platform/file.h"
#include "platform/native_error.h"
#include "platform/path.h"
#include "platform/random.h"

namespace oxu::platform {
namespace {

// A name beside `path` that nobody else has.
std::u16string DraftName(std::u16string_view path) {
  std::uint64_t unique;
  RandomBytes(&unique, sizeof unique);
  char digits[16];
  char* const end = std::to_chars(std::begin(digits), std::end(digits), unique, 16).ptr;
  std::u16string draft(path);
  draft += u'.';
  draft.append(digits, end);
  return draft;
}

Error CopyPermissions(std::u16string_view from, const File& to) {
  std::string native;
  if (const Error error = NativePath(from, &native)) return error;
  struct stat status;
  if (stat(native.c_str(), &status) != 0) return kNoError;  // there is no former file
  return fchmod(to.descriptor(), status.st_mode & 0777) == 0 ? kNoError : LastError().number();
}

Error WriteDraft(std::u16string_view draft, std::u16string_view path, std::string_view content) {
  File file;
  if (const Error error = file.Open(draft, kAccessWrite | kShareAll, kCreateNew)) return error;
  if (const Error error = CopyPermissions(path, file)) return error;
  std::size_t written;
  if (const Error error = file.Write(content.data(), content.size(), &written)) return error;
  return file.Flush();
}

// Returns when the names in the file's folder have reached the device.
Error FlushFolderOf(std::u16string_view path) {
  const std::size_t separator = path.find_last_of(u"/\\");
  const auto folder = separator == path.npos ? u"." : path.substr(0, separator + 1);
  File file;
  if (const Error error =
          file.Open(folder, kAccessRead | kShareAll, kOpenExisting, kOptionBackupSemantics)) {
    return error;
  }
  return file.Flush();
}

}  // namespace

Error ReadWholeFile(std::u16string_view path, std::string* content) {
  File file;
  if (const Error error = file.Open(path, kAccessRead | kShareAll, kOpenExisting)) return error;
  constexpr std::size_t kStep = 1 << 16;
  content->clear();
  for (;;) {
    const std::size_t length = content->size();
    content->resize(length + kStep);
    std::size_t read = 0;
    const Error error = file.Read(content->data() + length, kStep, &read);
    content->resize(length + read);
    if (error || read < kStep) return error;
  }
}

Error ReplaceFile(std::u16string_view path, std::string_view content) {
  const std::u16string draft = DraftName(path);
  Error error = WriteDraft(draft, path, content);
  if (!error) error = RenameFile(draft, path, Existing::kReplace);
  if (error) {
    (void)DeleteFile(draft);
    return error;
  }
  return FlushFolderOf(path);
}

}  // namespace oxu::platform
