/*
 * Serves memory from the C heap with a pair of links in front of each allocation. Add puts a block
 * into the ring and returns the memory behind its links; Remove steps back to them and takes it
 * out. The destructor walks the ring to free what callers have left.
 */
#include "oxu/memory/heap/private_heap.h"

#include <cstdint>
#include <cstdlib>
#include <utility>

namespace oxu {
namespace {

constexpr std::size_t kLargest = PTRDIFF_MAX / 2;  // far from where sizes wrap around

}  // namespace

PrivateHeap::~PrivateHeap() {
  for (Block* block = blocks_.next; block != &blocks_;)
    std::free(std::exchange(block, block->next));
}

void* PrivateHeap::Alloc(std::size_t size) {
  if (size > kLargest) return nullptr;
  size += sizeof(Block);
  return Add(static_cast<Block*>(zeroed_ ? std::calloc(1, size) : std::malloc(size)));
}

void* PrivateHeap::Realloc(void* memory, std::size_t size) {
  if (!memory) return Alloc(size);
  if (size == 0) {
    Free(memory);
    return nullptr;
  }
  if (size > kLargest) return nullptr;
  // The block leaves the ring first, because realloc may move it while its neighbours still point
  // to the old place. If realloc fails, the old block is intact and goes back in.
  Block* const former = Remove(memory);
  auto* const block = static_cast<Block*>(std::realloc(former, sizeof(Block) + size));
  if (block) return Add(block);
  Add(former);
  return nullptr;
}

void PrivateHeap::Free(void* memory) {
  if (memory) std::free(Remove(memory));
}

void* PrivateHeap::Add(Block* block) {
  if (!block) return nullptr;
  const std::lock_guard guard(mutex_);
  block->previous = blocks_.previous;
  block->next = &blocks_;
  blocks_.previous = blocks_.previous->next = block;
  return block + 1;
}

PrivateHeap::Block* PrivateHeap::Remove(void* memory) {
  Block* const block = static_cast<Block*>(memory) - 1;
  const std::lock_guard guard(mutex_);
  block->previous->next = block->next;
  block->next->previous = block->previous;
  return block;
}

}  // namespace oxu
