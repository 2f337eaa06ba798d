/*
 * Keeps freed blocks of one size for reuse, without locks. The nodes are made once, up to the
 * cached maximum, and their indices wander between two stacks: FreeBlock takes one from spare_,
 * stores the block in it and pushes it on cached_, and TakeCachedBlock goes the other way. What
 * can't be kept or found there goes to direct_.
 */
#include "oxu/memory/block_allocator/cached_allocator.h"

#include <cstring>

#include "oxu/runtime/object/object.h"

namespace oxu::memory_cache {

void CachedAllocator::Stack::Push(std::vector<Node>& nodes, NodeIndex index) {
  std::uint64_t head = head_;
  std::uint64_t changed;
  do {
    nodes[index].next = static_cast<NodeIndex>(head);
    // With count 5 and node 3 on top, pushing node 7 links 7 to 3 and makes the head count 6, node
    // 7.
    changed = ((head >> 32) + 1) << 32 | index;
  } while (!head_.compare_exchange_weak(head, changed));
}

std::optional<CachedAllocator::NodeIndex> CachedAllocator::Stack::Pop(std::vector<Node>& nodes) {
  std::uint64_t head = head_;
  std::uint64_t changed;
  do {
    if (static_cast<NodeIndex>(head) == kNone) return std::nullopt;
    // Another thread may take this node before the exchange, which then fails on the changed count
    // and the loop starts over. Reading the node stays valid meanwhile, as nodes_ is never
    // resized.
    changed = ((head >> 32) + 1) << 32 | nodes[static_cast<NodeIndex>(head)].next;
  } while (!head_.compare_exchange_weak(head, changed));
  return static_cast<NodeIndex>(head);
}

CachedAllocator::CachedAllocator(const CachedAllocatorSettings& settings)
    : keep_cached_blocks_(settings.keep_cached_blocks),
      shrinks_when_unused_(settings.shrink_mode == CachedAllocatorSettings::kShrinkWhenUnused),
      direct_(Object<DirectAllocator>::New()),
      nodes_(static_cast<NodeIndex>(settings.max_cached_blocks)) {
  for (NodeIndex index = 0; index < nodes_.size(); ++index) spare_.Push(nodes_, index);
}

CachedAllocator::~CachedAllocator() { Shrink(0); }

std::optional<block_handle_t> CachedAllocator::TakeCachedBlock() {
  const std::optional<NodeIndex> index = cached_.Pop(nodes_);
  if (!index) return std::nullopt;
  --cached_blocks_;
  // Read before the node goes back to spare_, where another thread may take it and store its own
  // block.
  const block_handle_t block = nodes_[*index].block;
  spare_.Push(nodes_, *index);
  return block;
}

bool CachedAllocator::AllocateBlock(std::uint32_t size, block_handle_t* handle) {
  std::uint32_t block_size = 0;
  // The first request fixes the size; a failed exchange loads the fixed one into block_size. After
  // 4096, a request for 8192 goes to direct_.
  const bool is_cacheable =
      block_size_.compare_exchange_strong(block_size, size) || block_size == size;
  if (const auto cached = is_cacheable ? TakeCachedBlock() : std::nullopt) {
    *handle = *cached;
    // A kept block still holds the bytes of its last user.
    std::memset(LockBlock(handle), 0, size);
  } else if (!direct_->AllocateBlock(size, handle)) {
    return false;
  }
  ++blocks_in_use_;
  return true;
}

void CachedAllocator::FreeBlock(block_handle_t* handle, std::uint32_t size) {
  const std::optional<NodeIndex> index = size == block_size_ ? spare_.Pop(nodes_) : std::nullopt;
  if (index) {
    nodes_[*index].block = *handle;
    // Raised before the push and lowered after the pop, so the unsigned count can't fall below 0.
    ++cached_blocks_;
    cached_.Push(nodes_, *index);
  } else {
    direct_->FreeBlock(handle, size);
  }
  if (--blocks_in_use_ == 0 && shrinks_when_unused_) Shrink(kKeepCachedBlocks);
}

result_t CachedAllocator::Shrink(std::uint64_t cached_blocks) {
  if (cached_blocks == kKeepCachedBlocks) cached_blocks = keep_cached_blocks_;
  while (cached_blocks_ > cached_blocks) {
    std::optional<block_handle_t> block = TakeCachedBlock();
    // The count may run ahead of the stack while another thread is between counting and pushing.
    if (!block) break;
    direct_->FreeBlock(&*block, block_size_);
  }
  return sOk;
}

result_t CachedAllocator::GetStatistics(ICachedAllocator::Statistics* out) {
  *out = {block_size_, blocks_in_use_, cached_blocks_};
  return sOk;
}

result_t CachedAllocator::GetBlockAllocator(IBlockAllocator** out) {
  *out = ObjectPtr<IBlockAllocator>(direct_).relinquish();
  return sOk;
}

}  // namespace oxu::memory_cache
