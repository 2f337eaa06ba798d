// Blocks of one size, which are kept when they are freed. No operation takes a lock.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include <oxu/memory/block_allocator.h>
#include <oxu/runtime/implements.h>

#include "oxu/memory/block_allocator/direct_allocator.h"

namespace oxu::memory_cache {

class CachedAllocator
    : public Implements<IBlockAllocator, ICachedAllocator, IBlockAllocatorSource> {
 public:
  explicit CachedAllocator(const CachedAllocatorSettings& settings);
  ~CachedAllocator();

  // Blocks of another size than the first one are never kept.
  bool AllocateBlock(std::uint32_t size, block_handle_t* handle) override;
  void FreeBlock(block_handle_t* handle, std::uint32_t size) override;
  void* LockBlock(block_handle_t* handle) override { return reinterpret_cast<void*>(*handle); }
  void UnlockBlock(block_handle_t*) override {}

  result_t GetStatistics(ICachedAllocator::Statistics* out) override;
  result_t Shrink(std::uint64_t cached_blocks) override;
  // The allocator of all blocks.
  result_t GetBlockAllocator(IBlockAllocator** out) override;

 private:
  using NodeIndex = std::uint32_t;

  // Each on a cache line of its own.
  struct alignas(64) Node {
    block_handle_t block = kNoBlock;
    std::atomic<NodeIndex> next{0};
  };

  // The index of the first node in the low half and a count of changes in the high one: so no
  // thread takes a node that was taken and put back meanwhile for an untouched one.
  class Stack {
   public:
    void Push(std::vector<Node>& nodes, NodeIndex index);
    std::optional<NodeIndex> Pop(std::vector<Node>& nodes);

   private:
    static constexpr NodeIndex kNone = ~NodeIndex{0};

    alignas(64) std::atomic<std::uint64_t> head_{kNone};
  };

  std::optional<block_handle_t> TakeCachedBlock();

  const std::uint64_t keep_cached_blocks_;
  const bool shrinks_when_unused_;
  const ObjectPtr<DirectAllocator> direct_;

  std::atomic<std::uint32_t> block_size_{0};  // 0 before the first block
  std::atomic<std::uint64_t> blocks_in_use_{0};
  std::atomic<std::uint64_t> cached_blocks_{0};

  std::vector<Node> nodes_;
  Stack cached_;
  Stack spare_;
};

}  // namespace oxu::memory_cache
