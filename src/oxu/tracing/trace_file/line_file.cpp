/*
 * Appends text to a file and, when a write fails, cuts the file back to its last whole line.
 * Append keeps the failure in lost_ until the rest of a broken line has gone by, even over several
 * calls.
 */
#include "oxu/tracing/trace_file/line_file.h"

#include <utility>

#include "oxu/tracing/trace_file/restore_text.h"

namespace oxu {

result_t LineFile::Open(filesystem::File file) {
  file_ = std::move(file);
  lock_ = platform::MakeOwnLock(&file_.system());
  const result_t result = RestoreText(file_, &size_);
  lines_size_ = size_;
  return result;
}

result_t LineFile::Append(std::string_view text) {
  if (Failed(lost_)) {
    const std::size_t end = text.find('\n');
    if (end == text.npos) return lost_;
    text.remove_prefix(end + 1);
    lost_ = sOk;
  }
  if (text.empty()) return sOk;

  std::uint64_t file_size;
  if (Succeeded(file_.GetSize(&file_size)) && file_size < size_) {
    size_ = lines_size_ = file_size;  // someone else has shortened it
  }

  auto* const bytes = reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()));
  ByteRange range{bytes, bytes + text.size()};
  const result_t result = file_.WriteAt(size_, &range);
  const auto written = static_cast<std::size_t>(range.end - range.begin);
  // If "ab\ncd" goes to 100 and only 4 bytes fit, lines_size_ becomes 103 and the "c" is cut off.
  // A following "ef\ngh\n" then loses "ef\n" and adds "gh\n" at 103.
  const std::size_t last_end = text.substr(0, written).rfind('\n');
  if (last_end != text.npos) lines_size_ = size_ + last_end + 1;
  size_ += written;
  if (Failed(result)) {
    if (text.back() != '\n') lost_ = result;
    size_ = lines_size_;
    file_.SetSize(size_);
  }
  return result;
}

}  // namespace oxu
