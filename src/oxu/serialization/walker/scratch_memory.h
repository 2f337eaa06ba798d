// Memory for one short text or vector that lives only for a moment, so that storing and restoring
// small values never touches the heap.
#pragma once

#include <cstddef>
#include <cstdlib>
#include <cstring>

#include <oxu/runtime/services.h>

namespace oxu {

// The first block is in the object itself if it fits, others come from the process heap.
class ScratchMemory final : public IAllocator {
 public:
  ScratchMemory() = default;
  ScratchMemory(const ScratchMemory&) = delete;
  ScratchMemory& operator=(const ScratchMemory&) = delete;

  std::uint32_t AddRef() override { return 1; }
  std::uint32_t Release() override { return 1; }
  result_t QueryInterface(iid_t id, void** out) override {
    if (id != IObject::Id && id != IAllocator::Id) return eNoInterface;
    *out = static_cast<IAllocator*>(this);
    return sOk;
  }

  void* Alloc(std::size_t size) override {
    if (is_used_ || size > sizeof(room_)) return std::malloc(size);
    is_used_ = true;
    return room_;
  }
  void* Realloc(void* block, std::size_t size) override {
    if (block != room_) return std::realloc(block, size);
    if (size != 0 && size <= sizeof(room_)) return block;
    void* const moved = size == 0 ? nullptr : std::malloc(size);
    if (moved) std::memcpy(moved, room_, sizeof(room_));
    if (moved || size == 0) is_used_ = false;
    return moved;
  }
  void Free(void* block) override {
    if (block == room_) {
      is_used_ = false;
    } else {
      std::free(block);
    }
  }

 private:
  bool is_used_ = false;
  alignas(std::max_align_t) std::byte room_[512];
};

}  // namespace oxu
