#include "platform/files/mapped_file.h"

#include <sys/mman.h>

#include "platform/errors/native_error.h"

namespace oxu::platform {

Error MappedFile::Map(const File& file, Mode mode) {
  Unmap();
  std::uint64_t size;
  if (const Error error = file.GetSize(&size)) return error;
  if (size == 0) return kNoError;
  const int access = mode == Mode::kRead ? PROT_READ : PROT_READ | PROT_WRITE;
  void* const memory = mmap(nullptr, size, access, MAP_SHARED, file.descriptor(), 0);
  if (memory == MAP_FAILED) return LastError().number();
  bytes_ = {static_cast<std::byte*>(memory), size};
  return kNoError;
}

void MappedFile::Unmap() {
  if (!bytes_.empty()) munmap(bytes_.data(), bytes_.size());
  bytes_ = {};
}

Error MappedFile::Flush() {
  if (bytes_.empty() || msync(bytes_.data(), bytes_.size(), MS_SYNC) == 0) return kNoError;
  return LastError().number();
}

}  // namespace oxu::platform
