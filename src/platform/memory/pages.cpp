#include "platform/memory/pages.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>

#include "platform/errors/native_error.h"
#include "platform/memory/control_group.h"

namespace oxu::platform {

void* AllocatePages(std::size_t size) {
  void* const memory =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : memory;
}

void FreePages(void* memory, std::size_t size) { munmap(memory, size); }

Error PopulatePages(void* memory, std::size_t size) {
  const int result = RetryInterrupted([&] { return madvise(memory, size, MADV_POPULATE_WRITE); });
  return result == 0 || errno == EINVAL ? kNoError : LastError().number();
}

Error GetUsableMemory(std::uint64_t* size) {
  const long pages = sysconf(_SC_PHYS_PAGES);
  if (pages < 0) return LastError().number();
  *size = std::min(
      static_cast<std::uint64_t>(pages) * static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE)),
      GetGroupMemory());
  return kNoError;
}

}  // namespace oxu::platform
