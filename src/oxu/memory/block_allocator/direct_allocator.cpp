/*
 * Takes each block straight from the platform's pages and gives it back when freed, with the
 * memory's address as the handle.
 */
#include "oxu/memory/block_allocator/direct_allocator.h"

#include "platform/memory/pages.h"

namespace oxu::memory_cache {

bool DirectAllocator::AllocateBlock(std::uint32_t size, block_handle_t* handle) {
  void* const memory = platform::AllocatePages(size);
  if (!memory) return false;
  *handle = reinterpret_cast<block_handle_t>(memory);
  // Counted only after success; blocks_ falls again in FreeBlock, blocks_allocated_ doesn't.
  ++blocks_;
  ++blocks_allocated_;
  return true;
}

void DirectAllocator::FreeBlock(block_handle_t* handle, std::uint32_t size) {
  platform::FreePages(reinterpret_cast<void*>(*handle), size);
  --blocks_;
}

result_t DirectAllocator::GetStatistics(IDirectAllocator::Statistics* out) {
  *out = {blocks_, blocks_allocated_};
  return sOk;
}

}  // namespace oxu::memory_cache
