// Open files, with result codes for answers.
#pragma once

#include <cstdint>

#include <oxu/runtime/io.h>
#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

#include "platform/files/file.h"

namespace oxu::filesystem {

// Holds one open file, or none. What the words of Open mean, and how far share modes bind others,
// is said in platform/files/file.h.
class File {
 public:
  // `access` is made of platform::Access, `disposition` is one of platform::Disposition, `options`
  // is made of platform::OpenOption. The file that was held is closed after the call, also when the
  // call fails.
  result_t Open(wstring_view_t path, std::uint32_t access, std::uint32_t disposition,
                std::uint32_t options = 0);

  // Closing nothing succeeds too.
  result_t Close();

  bool IsOpen() const { return file_.is_open(); }

  // Both work at the current position and move it. `read` is less than asked only at the end of the
  // file. After a failed write `written` tells how far it came.
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read);
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written);

  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position);

  // As IRandomAccessIO promises: any position can be read, and threads may share the file.
  result_t ReadAt(std::uint64_t position, ByteRange* range) const;
  result_t WriteAt(std::uint64_t position, ByteRange* range) const;

  result_t GetSize(std::uint64_t* size) const;
  // The position stays.
  result_t SetSize(std::uint64_t size);

  // Returns when the data has reached the device.
  result_t Flush();

  // For all that is not done every day: locks, times.
  platform::File& system() { return file_; }
  const platform::File& system() const { return file_; }

 private:
  platform::File file_;
};

result_t DeleteFile(wstring_view_t path);

}  // namespace oxu::filesystem
