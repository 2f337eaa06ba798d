// Blocks in memory that belongs to no address, of which only a part is mapped at a time.
//
// 16 blocks are a subsegment, which is mapped as a whole; 16 subsegments are a segment, which has
// one section of memory. Both are closed when no block in them is in use any more. A subsegment
// without locked blocks is also unmapped when too many are mapped; its bytes stay in the section.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>

#include <boost/intrusive/list.hpp>

#include <oxu/memory/block_allocator.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>

#include "oxu/memory/block_allocator/direct_allocator.h"
#include "platform/memory/memory_section.h"
#include "platform/threads/critical_section.h"

namespace oxu::memory_cache {

class MemoryMappedFileAllocator
    : public Implements<IBlockAllocator, IMappedFileAllocator, IBlockAllocatorSource> {
 public:
  static constexpr std::uint32_t kBlockSize = 0x10000;
  static constexpr std::uint32_t kMaximumBlocks = 0x8000;
  static constexpr std::uint32_t kMaximumMappedSubsegments = 64;

  explicit MemoryMappedFileAllocator(ObjectPtr<ITracer> tracer);
  ~MemoryMappedFileAllocator();

  // Handles of mapped blocks are negative. Those of other sizes, and of blocks beyond the maximum,
  // are half the address.
  bool AllocateBlock(std::uint32_t size, block_handle_t* handle) override;
  void FreeBlock(block_handle_t* handle, std::uint32_t size) override;
  void* LockBlock(block_handle_t* handle) override;
  void UnlockBlock(block_handle_t* handle) override;

  result_t GetStatistics(IMappedFileAllocator::Statistics* out) override;
  // The allocator of the blocks that aren't mapped.
  result_t GetBlockAllocator(IBlockAllocator** out) override;

 private:
  static constexpr std::uint32_t kFanOut = 16;  // blocks of a subsegment, subsegments of a segment
  static constexpr std::size_t kSubsegmentSize = std::size_t{kFanOut} * kBlockSize;
  static constexpr std::size_t kSegmentSize = kFanOut * kSubsegmentSize;
  // So many freed blocks, in subsegments that are in use, keep their memory for the next ones:
  // taking it anew costs far more than all that is done with a block otherwise.
  static constexpr std::uint32_t kMaximumSpareBlocks = 16;

  struct Block {
    static constexpr std::uint8_t kInUse = 0xFF;

    std::uint8_t next_free;  // kFanOut for none
    // Set by the block's user, without our lock.
    std::atomic<bool> has_memory{false};
  };

  struct Segment;

  struct Subsegment : boost::intrusive::list_base_hook<> {
    Segment* segment;
    Subsegment* next_free = nullptr;  // in the segment's chain of those that have free blocks
    std::array<Block, kFanOut> blocks;
    std::uint8_t first_free = 0;
    std::uint8_t free_blocks = kFanOut;
    std::uint32_t locks = 0;
    std::byte* view = nullptr;
  };

  struct Segment {
    explicit Segment(std::uint32_t index);

    const std::uint32_t index;
    std::uint32_t blocks_in_use = 0;
    std::array<Subsegment, kFanOut> subsegments;
    Subsegment* first_free = &subsegments.front();
    platform::MemorySection section;
  };

  struct Place {
    Subsegment* subsegment = nullptr;  // null when the handle names no block in use
    std::uint32_t block = 0;
  };

  // These need the lock.
  bool TakeMappedBlock(block_handle_t* handle);
  Segment* FindSegmentWithFreeBlock();
  Place Find(block_handle_t handle);
  std::byte* Map(Subsegment& subsegment);
  void Unmap(Subsegment& subsegment);
  void Discard(Subsegment& subsegment, std::uint32_t first, std::uint32_t count);
  void CloseSection(Segment& segment);
  void TryCloseOldAccessedViewMappings();

  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<DirectAllocator> fallback_;

  platform::CriticalSection lock_;
  std::deque<Segment> segments_;
  std::uint32_t first_free_segment_ = 0;  // all before it are full
  std::uint32_t blocks_in_use_ = 0;
  std::uint32_t spare_blocks_ = 0;
  std::uint16_t mapped_subsegments_ = 0;
  std::uint16_t open_sections_ = 0;
  boost::intrusive::list<Subsegment> unlocked_views_;  // the last one was unlocked last
};

}  // namespace oxu::memory_cache
