/*
 * Hands out 64 KB blocks from memory sections and maps them into the address space while they are
 * in use. Taking a block is pure bookkeeping under lock_: free chains link blocks within a
 * subsegment and subsegments within a segment. LockBlock creates the section and the view when
 * first needed and counts the lock; UnlockBlock queues a subsegment without locks in
 * unlocked_views_, from which later allocations unmap the oldest. Requests of another size, or
 * beyond the maximum, go to fallback_, and the sign of the handle tells every later call which
 * side it belongs to.
 */
#include "oxu/memory/block_allocator/memory_mapped_file_allocator.h"

#include <algorithm>
#include <new>
#include <utility>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "platform/memory/pages.h"

namespace oxu::memory_cache {
namespace {

// The low 16 bits of a mapped block's handle are the numbers of its segment, subsegment and block;
// the segment's highest bit is never set, so that the handle can't be kNoBlock.
constexpr block_handle_t kMappedBlocks = ~block_handle_t{0xFFFF};

}  // namespace

// Chains all blocks and subsegments as free. The last block gets next_free 16, which is kFanOut
// and ends the chain. Subsegments point back to this segment, so it must not move; the deque only
// grows at its end and keeps it in place.
MemoryMappedFileAllocator::Segment::Segment(std::uint32_t segment_index) : index(segment_index) {
  for (std::uint32_t i = 0; i < kFanOut; ++i) {
    Subsegment& subsegment = subsegments[i];
    subsegment.segment = this;
    if (i + 1 < kFanOut) subsegment.next_free = &subsegments[i + 1];
    for (std::uint32_t block = 0; block < kFanOut; ++block) {
      subsegment.blocks[block].next_free = static_cast<std::uint8_t>(block + 1);
    }
  }
}

MemoryMappedFileAllocator::MemoryMappedFileAllocator(ObjectPtr<ITracer> tracer)
    : tracer_(std::move(tracer)), fallback_(Object<DirectAllocator>::New()) {}

MemoryMappedFileAllocator::~MemoryMappedFileAllocator() {
  for (Segment& segment : segments_) {
    for (Subsegment& subsegment : segment.subsegments) {
      if (subsegment.view) Unmap(subsegment);
    }
  }
}

bool MemoryMappedFileAllocator::AllocateBlock(std::uint32_t size, block_handle_t* handle) {
  if (size == kBlockSize) {
    const CriticalSectionGuard guard(lock_);
    if (TakeMappedBlock(handle)) return true;
  }
  // The direct allocator runs without lock_. Halving the address clears the sign bit, which marks
  // mapped blocks, and doubling restores it exactly as long as the address is even.
  block_handle_t address;
  if (!fallback_->AllocateBlock(size, &address)) return false;
  *handle = address / 2;
  return true;
}

bool MemoryMappedFileAllocator::TakeMappedBlock(block_handle_t* handle) {
  // This limit keeps segment numbers in seven bits: 0x8000 blocks at 256 a segment are 128
  // segments, numbered 0 to 127. Segment 2, subsegment 3, block 5 gives 0x0235 in the low bits of
  // the handle.
  if (blocks_in_use_ == kMaximumBlocks) return false;
  TryCloseOldAccessedViewMappings();
  Segment* const segment = FindSegmentWithFreeBlock();
  if (!segment) {
    Trace(tracer_, kTraceWarning) << "Failed to find Segment to alloc block. " << blocks_in_use_;
    return false;
  }
  Subsegment& subsegment = *segment->first_free;
  const std::uint8_t index = subsegment.first_free;
  Block& block = subsegment.blocks[index];
  subsegment.first_free = std::exchange(block.next_free, Block::kInUse);
  // A subsegment whose last free block goes leaves the chain. It is the head, so moving on to its
  // successor is enough.
  if (--subsegment.free_blocks == 0) segment->first_free = subsegment.next_free;
  // spare_blocks_ counts free blocks that still have memory, and this one is no longer free.
  if (block.has_memory) --spare_blocks_;
  ++segment->blocks_in_use;
  ++blocks_in_use_;
  const auto subsegment_index = &subsegment - segment->subsegments.data();
  *handle = kMappedBlocks | segment->index << 8 | subsegment_index << 4 | index;
  return true;
}

// Skips full segments for good, as FreeBlock lowers first_free_segment_ again when one gets room.
// A new segment is appended when all are full, so its index equals its place in the deque.
MemoryMappedFileAllocator::Segment* MemoryMappedFileAllocator::FindSegmentWithFreeBlock() {
  for (; first_free_segment_ < segments_.size(); ++first_free_segment_) {
    Segment& segment = segments_[first_free_segment_];
    if (segment.first_free) return &segment;
  }
  try {
    return &segments_.emplace_back(first_free_segment_);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

MemoryMappedFileAllocator::Place MemoryMappedFileAllocator::Find(block_handle_t handle) {
  const std::size_t segment = handle >> 8 & 0xFF;
  if (segment >= segments_.size()) return {};
  Subsegment& subsegment = segments_[segment].subsegments[handle >> 4 & 0xF];
  const std::uint32_t block = handle & 0xF;
  // A block that isn't in use yields an empty place, which makes freeing, locking or unlocking it
  // do nothing.
  return subsegment.blocks[block].next_free == Block::kInUse ? Place{&subsegment, block} : Place{};
}

void MemoryMappedFileAllocator::FreeBlock(block_handle_t* handle, std::uint32_t size) {
  if (*handle >= 0) {
    block_handle_t address = *handle * 2;
    return fallback_->FreeBlock(&address, size);
  }
  const CriticalSectionGuard guard(lock_);
  const auto [subsegment, index] = Find(*handle);
  if (!subsegment) return;
  Segment& segment = *subsegment->segment;
  Block& block = subsegment->blocks[index];
  if (block.has_memory) ++spare_blocks_;
  block.next_free = std::exchange(subsegment->first_free, static_cast<std::uint8_t>(index));
  // The subsegment was full and in no chain, so it goes back to the head of its segment's chain.
  if (++subsegment->free_blocks == 1) {
    subsegment->next_free = std::exchange(segment.first_free, subsegment);
  }
  --blocks_in_use_;
  first_free_segment_ = std::min(first_free_segment_, segment.index);
  if (subsegment->free_blocks == kFanOut) {
    // At once and without a view, it costs a fraction of what it does block by block.
    if (subsegment->view) Unmap(*subsegment);
    Discard(*subsegment, 0, kFanOut);
  } else if (spare_blocks_ > kMaximumSpareBlocks) {
    Discard(*subsegment, index, 1);
  }
  // By now each subsegment of the segment has been unmapped, since that happens when its last
  // block is freed. Discard above still needs the section, so closing comes last.
  if (--segment.blocks_in_use == 0 && segment.section.is_open()) CloseSection(segment);
}

void* MemoryMappedFileAllocator::LockBlock(block_handle_t* handle) {
  if (*handle >= 0) return reinterpret_cast<void*>(*handle * 2);
  Block* block;
  std::byte* address;
  {
    const CriticalSectionGuard guard(lock_);
    const auto [subsegment, index] = Find(*handle);
    if (!subsegment || !Map(*subsegment)) return nullptr;
    // A locked subsegment must not stay in the queue, or the next allocation could unmap it while
    // its address is in use.
    if (subsegment->is_linked()) unlocked_views_.erase(unlocked_views_.iterator_to(*subsegment));
    ++subsegment->locks;
    block = &subsegment->blocks[index];
    address = subsegment->view + std::size_t{index} * kBlockSize;
  }
  // Populating the pages happens outside lock_, so other threads need not wait for it. The lock
  // counted above keeps the view mapped meanwhile, and on failure UnlockBlock takes that count
  // back.
  if (!block->has_memory) {
    if (platform::PopulatePages(address, kBlockSize)) {
      UnlockBlock(handle);
      return nullptr;
    }
    block->has_memory = true;
  }
  return address;
}

void MemoryMappedFileAllocator::UnlockBlock(block_handle_t* handle) {
  if (*handle >= 0) return;
  const CriticalSectionGuard guard(lock_);
  Subsegment* const subsegment = Find(*handle).subsegment;
  if (!subsegment || subsegment->locks == 0) return;
  // Only the last unlock queues the subsegment, at the back, so the front is the one that has been
  // without locks longest.
  if (--subsegment->locks == 0) unlocked_views_.push_back(*subsegment);
}

std::byte* MemoryMappedFileAllocator::Map(Subsegment& subsegment) {
  if (subsegment.view) return subsegment.view;
  Segment& segment = *subsegment.segment;
  if (!segment.section.is_open()) {
    if (segment.section.Create(kSegmentSize)) return nullptr;
    ++open_sections_;
  }
  const auto index = &subsegment - segment.subsegments.data();
  if (segment.section.Map(index * kSubsegmentSize, kSubsegmentSize, &subsegment.view)) {
    return nullptr;
  }
  ++mapped_subsegments_;
  return subsegment.view;
}

// Needs a mapped view. It also drops the locks that are left, as when the last block is freed
// while locked.
void MemoryMappedFileAllocator::Unmap(Subsegment& subsegment) {
  if (subsegment.is_linked()) unlocked_views_.erase(unlocked_views_.iterator_to(subsegment));
  subsegment.locks = 0;
  platform::MemorySection::Unmap(std::exchange(subsegment.view, nullptr), kSubsegmentSize);
  --mapped_subsegments_;
}

// Gives the memory of free blocks back to the system.
void MemoryMappedFileAllocator::Discard(Subsegment& subsegment, std::uint32_t first,
                                        std::uint32_t count) {
  std::uint32_t spare = 0;
  for (std::uint32_t i = first; i < first + count; ++i) {
    spare += subsegment.blocks[i].has_memory.exchange(false);
  }
  // Blocks that were never locked have no memory, and their segment may not even have a section
  // yet.
  if (spare == 0) return;
  spare_blocks_ -= spare;
  Segment& segment = *subsegment.segment;
  // Blocks are numbered through the whole segment: block 5 of subsegment 3 is 3 * 16 + 5 = 53, at
  // offset 0x350000 of the section.
  const auto number = (&subsegment - segment.subsegments.data()) * kFanOut + first;
  segment.section.Discard(number * kBlockSize, std::size_t{count} * kBlockSize);
}

void MemoryMappedFileAllocator::CloseSection(Segment& segment) {
  segment.section.Close();
  --open_sections_;
}

void MemoryMappedFileAllocator::TryCloseOldAccessedViewMappings() {
  constexpr char kName[] =
      "oxu::memory_cache::MemoryMappedFileAllocator::TryCloseOldAccessedViewMappings";
  while (mapped_subsegments_ > kMaximumMappedSubsegments) {
    // All mapped subsegments have locked blocks, so the limit is exceeded rather than an address
    // in use taken away.
    if (unlocked_views_.empty()) {
      Trace(tracer_, kTraceDebug) << kName
                                  << " Last accessed unlocked subsegment not found, mapped "
                                     "subsegments limit has been exceeded.";
      return;
    }
    Subsegment& oldest = unlocked_views_.front();
    Trace(tracer_, kTraceDebug) << kName << " Last accessed unlocked subsegment segment: "
                                << oldest.segment->index;
    Unmap(oldest);
  }
}

result_t MemoryMappedFileAllocator::GetStatistics(IMappedFileAllocator::Statistics* out) {
  const CriticalSectionGuard guard(lock_);
  *out = {blocks_in_use_, mapped_subsegments_, open_sections_};
  return sOk;
}

// The caller gets a reference of its own. Handles of this allocator are whole addresses, not
// halves, so the two kinds can't be exchanged.
result_t MemoryMappedFileAllocator::GetBlockAllocator(IBlockAllocator** out) {
  *out = ObjectPtr<IBlockAllocator>(fallback_).relinquish();
  return sOk;
}

}  // namespace oxu::memory_cache
