// Where strings, vectors and objects take their memory.
#pragma once

#include <cstddef>
#include <cstdlib>
#include <new>

#include <oxu/runtime/services.h>

namespace oxu {

// A counted reference to an IAllocator, or none: then the memory is the process heap's. Two are
// equal when memory from one may be freed through the other.
class Allocator {
 public:
  Allocator() = default;
  explicit Allocator(IAllocator* allocator) : allocator_(allocator) {}
  explicit Allocator(ObjectPtr<IAllocator> allocator) : allocator_(std::move(allocator)) {}

  // Null when there is no memory.
  void* Allocate(std::size_t size) const noexcept {
    return allocator_ ? allocator_->Alloc(size) : std::malloc(size);
  }
  void* AllocateOrThrow(std::size_t size) const {
    if (void* block = Allocate(size)) return block;
    throw std::bad_alloc();
  }
  void Deallocate(void* block) const noexcept {
    if (allocator_) {
      allocator_->Free(block);
    } else {
      std::free(block);
    }
  }

  IAllocator* get() const { return allocator_.get(); }
  bool operator==(const Allocator&) const = default;

 private:
  ObjectPtr<IAllocator> allocator_;
};

}  // namespace oxu
