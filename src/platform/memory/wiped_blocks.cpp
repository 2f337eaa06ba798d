#include "platform/memory/wiped_blocks.h"

#include <malloc.h>

#include <cstdlib>
#include <cstring>

#include "platform/memory/random.h"

namespace oxu::platform {

void FreeWiped(void* block) noexcept {
  if (!block) return;
  SecureWipe(block, malloc_usable_size(block));
  std::free(block);
}

void* ReallocateWiped(void* block, std::size_t size) noexcept {
  if (!block) return std::malloc(size);
  if (size == 0) {
    FreeWiped(block);
    return nullptr;
  }
  const std::size_t former = malloc_usable_size(block);
  if (size <= former) return block;
  void* const grown = std::malloc(size);
  if (!grown) return nullptr;
  std::memcpy(grown, block, former);
  FreeWiped(block);
  return grown;
}

}  // namespace oxu::platform
