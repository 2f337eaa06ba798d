// Blocks that are memory of their own from the system. The handle is the address.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/memory/block_allocator.h>
#include <oxu/runtime/implements.h>

namespace oxu::memory_cache {

class DirectAllocator : public Implements<IBlockAllocator, IDirectAllocator> {
 public:
  bool AllocateBlock(std::uint32_t size, block_handle_t* handle) override;
  void FreeBlock(block_handle_t* handle, std::uint32_t size) override;
  void* LockBlock(block_handle_t* handle) override { return reinterpret_cast<void*>(*handle); }
  void UnlockBlock(block_handle_t*) override {}

  result_t GetStatistics(IDirectAllocator::Statistics* out) override;

 private:
  std::atomic<std::uint64_t> blocks_{0};
  std::atomic<std::uint64_t> blocks_allocated_{0};
};

}  // namespace oxu::memory_cache
