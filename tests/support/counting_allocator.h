// An allocator over the process heap that knows what is still in use.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/runtime/implements.h>

namespace oxu {

class CountingAllocator : public Implements<IAllocator> {
 public:
  void* Alloc(std::size_t size) override;
  void* Realloc(void* block, std::size_t size) override;
  void Free(void* block) override;

  // Blocks taken and not given back yet.
  std::int64_t balance() const { return balance_.load(); }

  // From now on every request fails after `count` more have succeeded; negative: never.
  void FailAfter(std::int64_t count) { left_.store(count); }

 private:
  bool Grant();

  std::atomic<std::int64_t> balance_{0};
  std::atomic<std::int64_t> left_{-1};
};

}  // namespace oxu
