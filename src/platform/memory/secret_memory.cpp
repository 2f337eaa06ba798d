#include "platform/memory/secret_memory.h"

#include <sys/mman.h>

#include "platform/memory/random.h"

namespace oxu::platform {

SecretPage::~SecretPage() {
  if (!data_) return;
  SecureWipe(data_, kSize);
  munmap(data_, kSize);
}

Error SecretPage::Allocate() {
  void* const page =
      mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (page == MAP_FAILED) return LastError().number();
  (void)mlock(page, kSize);
  if (madvise(page, kSize, MADV_DONTDUMP) != 0) {
    const Error error = LastError().number();
    munmap(page, kSize);
    return error;
  }
  data_ = page;
  return kNoError;
}

}  // namespace oxu::platform
