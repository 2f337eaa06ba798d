// The process heap as an allocator.
#pragma once

#include <cstdlib>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>

namespace oxu {

class ProcessHeap : public Implements<IAllocator> {
 public:
  void* Alloc(std::size_t size) override { return std::malloc(size); }
  void* Realloc(void* block, std::size_t size) override {
    // Size 0 is handled below as a free that returns null, since C libraries differ in what
    // realloc does with it.
    if (!block || size > 0) return std::realloc(block, size);
    std::free(block);
    return nullptr;
  }
  void Free(void* block) override { std::free(block); }
};

}  // namespace oxu
