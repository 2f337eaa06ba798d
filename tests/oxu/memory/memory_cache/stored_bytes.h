// Storage for caches to stand in front of, and memory for them, both of which fail on demand.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include <oxu/memory/block_allocator.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>

namespace oxu {

using Bytes = std::vector<std::uint8_t>;

// A growable file in memory. Reads, writes and resizes each ask `fails` once, so a hook that
// counts can pick the operation to break; Flush and GetSize do not ask it.
class StoredBytes : public Implements<IRandomAccessIO> {
 public:
  explicit StoredBytes(Bytes content = {}) : bytes(std::move(content)) {}

  result_t ReadAt(std::uint64_t position, ByteRange* range) override {
    ++reads;
    if (fails && fails()) return eMediaError;
    // Clamping first keeps the subtraction below from wrapping. With 10 bytes stored, a read of 8
    // at 6 yields 4 and sets range->end to begin + 4; a read at 20 yields an empty range and still
    // sOk.
    const std::uint64_t from = std::min<std::uint64_t>(position, bytes.size());
    const auto size = std::min<std::uint64_t>(range->end - range->begin, bytes.size() - from);
    range->end = std::copy_n(bytes.data() + from, size, range->begin);
    return sOk;
  }

  result_t WriteAt(std::uint64_t position, ByteRange* range) override {
    ++writes;
    const bool has_failed = fails && fails();
    std::uint64_t size = std::min<std::uint64_t>(range->end - range->begin, most_at_once);
    if (has_failed) size = is_filling_up ? size / 2 : 0;
    // The range tells how much was written even beside an error: a failing write of 8 reports 4
    // while is_filling_up, and 0 otherwise.
    range->end = range->begin + size;
    if (size > 0) {
      // Grows the content but never cuts it; a write beyond the end leaves zeros in the gap.
      bytes.resize(std::max(bytes.size(), position + size));
      std::copy(range->begin, range->end, bytes.data() + position);
    }
    return has_failed ? eMediaError : sOk;
  }

  result_t Flush() override { return sOk; }

  result_t GetSize(std::uint64_t* size) override {
    *size = bytes.size();
    return sOk;
  }

  result_t SetSize(std::uint64_t size) override {
    if (fails && fails()) return eMediaError;
    // While can_be_cut is false, a request to shrink changes nothing and still succeeds.
    if (can_be_cut || size > bytes.size()) bytes.resize(size);
    return sOk;
  }

  Bytes bytes;
  std::function<bool()> fails;
  std::size_t most_at_once = ~std::size_t{0} >> 1;
  bool is_filling_up = false;  // half of a write that fails is written
  bool can_be_cut = true;
  int reads = 0;
  int writes = 0;
};

// Blocks full of what nobody wrote, and a count of them.
class MeasuredAllocator : public Implements<IBlockAllocator> {
 public:
  bool AllocateBlock(std::uint32_t size, block_handle_t* handle) override {
    if (fails && fails()) return false;
    *handle = reinterpret_cast<block_handle_t>(std::malloc(size));
    std::memset(reinterpret_cast<void*>(*handle), 0xDD, size);
    const std::int64_t now = in_use += size;
    std::int64_t former = peak;
    // After a lost race compare_exchange_weak reloads `former`, so the loop ends once another
    // thread has recorded a peak at least as high.
    while (now > former && !peak.compare_exchange_weak(former, now)) {
    }
    return true;
  }
  void FreeBlock(block_handle_t* handle, std::uint32_t size) override {
    std::free(reinterpret_cast<void*>(*handle));
    in_use -= size;
  }
  void* LockBlock(block_handle_t* handle) override {
    // A failed lock leaves in_use as it was: the block still has to be freed.
    return fails && fails() ? nullptr : reinterpret_cast<void*>(*handle);
  }
  void UnlockBlock(block_handle_t*) override {}

  std::function<bool()> fails;
  std::atomic<std::int64_t> in_use{0};
  std::atomic<std::int64_t> peak{0};
};

}  // namespace oxu
