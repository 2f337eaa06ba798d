/*
 * Counts the blocks in use and can refuse requests after a set number, without locks.
 */
#include "support/counting_allocator.h"

#include <cstdlib>

namespace oxu {

bool CountingAllocator::Grant() {
  std::int64_t left = left_.load();
  // Takes one from the allowance unless it is 0 or negative. A failed exchange reloads left.
  while (left > 0 && !left_.compare_exchange_weak(left, left - 1)) {
  }
  return left != 0;
}

void* CountingAllocator::Alloc(std::size_t size) {
  if (!Grant()) return nullptr;
  void* block = std::malloc(size);
  if (block) ++balance_;
  return block;
}

void* CountingAllocator::Realloc(void* block, std::size_t size) {
  if (!block) return Alloc(size);
  if (size == 0) {
    Free(block);
    return nullptr;
  }
  // The block stays one block, so the balance is unchanged.
  return Grant() ? std::realloc(block, size) : nullptr;
}

void CountingAllocator::Free(void* block) {
  if (block) --balance_;
  std::free(block);
}

}  // namespace oxu
