// A file seen as memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "platform/files/file.h"

namespace oxu::platform {

// Stays valid when the File is closed. Whoever shortens the file meanwhile makes an access behind
// its new end kill the process: map only files that nobody else shortens, and read all others.
class MappedFile {
 public:
  enum class Mode { kRead, kReadWrite };

  MappedFile() = default;
  MappedFile(MappedFile&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  MappedFile& operator=(MappedFile&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~MappedFile() { Unmap(); }

  // Maps the whole file as long as it is now, in place of what was mapped before. An empty file
  // gives no bytes and succeeds.
  Error Map(const File& file, Mode mode);
  void Unmap();

  // Written bytes reach other readers of the file at once, and the device with Flush.
  Error Flush();

  std::span<std::byte> bytes() const { return bytes_; }

 private:
  std::span<std::byte> bytes_;
};

}  // namespace oxu::platform
