#include "platform/memory/random.h"

#include <string.h>
#include <sys/random.h>

#include <cstdlib>

#include "platform/errors/native_error.h"

namespace oxu::platform {

void RandomBytes(void* buffer, std::size_t size) {
  auto* next = static_cast<char*>(buffer);
  while (size > 0) {
    const ssize_t got = RetryInterrupted([&] { return getrandom(next, size, 0); });
    if (got < 0) std::abort();
    next += got;
    size -= static_cast<std::size_t>(got);
  }
}

void SecureWipe(void* memory, std::size_t size) {
  if (size != 0) explicit_bzero(memory, size);  // which takes no null
}

}  // namespace oxu::platform
