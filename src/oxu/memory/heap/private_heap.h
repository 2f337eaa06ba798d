// A heap that frees what is left in it when it dies.
#pragma once

#include <cstddef>
#include <mutex>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>

namespace oxu {

class PrivateHeap : public Implements<IAllocator> {
 public:
  explicit PrivateHeap(bool zeroed) : zeroed_(zeroed) {}
  ~PrivateHeap();

  void* Alloc(std::size_t size) override;
  void* Realloc(void* block, std::size_t size) override;
  void Free(void* block) override;

 private:
  // Stands before the memory that the caller gets.
  struct alignas(std::max_align_t) Block {
    Block* previous;
    Block* next;
  };

  void* Add(Block* block);
  Block* Remove(void* memory);

  const bool zeroed_;
  std::mutex mutex_;
  Block blocks_{&blocks_, &blocks_};  // the ring of all that are in use
};

}  // namespace oxu
