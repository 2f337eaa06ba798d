/*
 * Passes each file operation on to the platform and turns the error that comes back into a
 * result_t, the form in which the framework's callers test for failure.
 */
#include "oxu/file/file.h"

namespace oxu::filesystem {

result_t File::Open(wstring_view_t path, std::uint32_t access, std::uint32_t disposition,
                    std::uint32_t options) {
  return Win32ErrorToResult(file_.Open(path, access, disposition, options));
}

result_t File::Close() { return Win32ErrorToResult(file_.Close()); }

result_t File::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  // The platform counts in size_t; narrowing the count afterwards loses nothing, since no more
  // than size bytes are asked for and size itself has 32 bits.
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

result_t File::GetSize(std::uint64_t* size) const {
  return Win32ErrorToResult(file_.GetSize(size));
}

result_t File::SetSize(std::uint64_t size) { return Win32ErrorToResult(file_.SetSize(size)); }

result_t DeleteFile(wstring_view_t path) { return Win32ErrorToResult(platform::DeleteFile(path)); }

}  // namespace oxu::filesystem
