#include "platform/memory/memory_section.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <utility>

#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"

namespace oxu::platform {

Error MemorySection::Create(std::size_t size) {
  Close();
  descriptor_ = memfd_create("oxu", MFD_CLOEXEC);
  if (!is_open()) return LastError().number();
  const WriteSignalsHeld held;  // the limit for files holds here, too
  if (ftruncate(descriptor_, static_cast<off_t>(size)) == 0) return kNoError;
  const Error error = LastError().number();
  Close();
  return error;
}

void MemorySection::Close() {
  if (is_open()) close(std::exchange(descriptor_, -1));
}

Error MemorySection::Map(std::size_t offset, std::size_t size, std::byte** view) const {
  void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor_,
                            static_cast<off_t>(offset));
  if (memory == MAP_FAILED) return LastError().number();
  *view = static_cast<std::byte*>(memory);
  return kNoError;
}

void MemorySection::Unmap(std::byte* view, std::size_t size) { munmap(view, size); }

void MemorySection::Discard(std::size_t offset, std::size_t size) const {
  fallocate(descriptor_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(offset),
            static_cast<off_t>(size));
}

}  // namespace oxu::platform
