#include "oxu/runtime/file/file.h"

#include <algorithm>
#include <limits>

namespace oxu::filesystem {

result_t File::Open(wstring_view_t path, std::uint32_t access, std::uint32_t disposition,
                    std::uint32_t options) {
  return Win32ErrorToResult(file_.Open(path, access, disposition, options));
}

result_t File::Close() { return Win32ErrorToResult(file_.Close()); }

result_t File::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  std::size_t done;
  const platform::Error error = file_.Read(buffer, size, &done);
  *read = static_cast<std::uint32_t>(done);
  return Win32ErrorToResult(error);
}

result_t File::Write(const void* data, std::uint32_t size, std::uint32_t* written) {
  std::size_t done;
  const platform::Error error = file_.Write(data, size, &done);
  *written = static_cast<std::uint32_t>(done);
  return Win32ErrorToResult(error);
}

result_t File::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
  const auto from = static_cast<platform::File::Origin>(origin);
  return Win32ErrorToResult(file_.Seek(offset, from, position));
}

result_t File::ReadAt(std::uint64_t position, ByteRange* range) const {
  // The system refuses to look where no file can reach.
  constexpr std::uint64_t kLargestSize = std::numeric_limits<std::int64_t>::max();
  const std::uint64_t size = std::min<std::uint64_t>(
      range->end - range->begin, kLargestSize - std::min(position, kLargestSize));
  std::size_t done;
  const platform::Error error = file_.ReadAt(position, range->begin, size, &done);
  range->end = range->begin + done;
  return Win32ErrorToResult(error);
}

result_t File::WriteAt(std::uint64_t position, ByteRange* range) const {
  std::size_t done;
  const platform::Error error =
      file_.WriteAt(position, range->begin, range->end - range->begin, &done);
  range->end = range->begin + done;
  return Win32ErrorToResult(error);
}

result_t File::GetSize(std::uint64_t* size) const {
  return Win32ErrorToResult(file_.GetSize(size));
}

result_t File::SetSize(std::uint64_t size) { return Win32ErrorToResult(file_.SetSize(size)); }

result_t File::Flush() { return Win32ErrorToResult(file_.Flush()); }

result_t DeleteFile(wstring_view_t path) { return Win32ErrorToResult(platform::DeleteFile(path)); }

}  // namespace oxu::filesystem
