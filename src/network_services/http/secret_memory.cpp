#include "network_services/http/secret_memory.h"

#include <cstdlib>

#include <oxu/runtime/implements.h>

#include "platform/memory/wiped_blocks.h"

namespace network_services::http_client {

namespace {

class WipingHeap : public oxu::Implements<oxu::IAllocator> {
 public:
  void* Alloc(std::size_t size) override { return std::malloc(size); }
  void* Realloc(void* block, std::size_t size) override {
    return oxu::platform::ReallocateWiped(block, size);
  }
  void Free(void* block) override { oxu::platform::FreeWiped(block); }
};

}  // namespace

// Never destroyed: a host may keep the parameters of a request that has ended.
const oxu::Allocator& SecretMemory() {
  static const auto* const memory = new oxu::Allocator(oxu::MakeObject<WipingHeap>());
  return *memory;
}

}  // namespace network_services::http_client
