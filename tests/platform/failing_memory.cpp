/*
 * Replaces global new and delete with malloc and free, and lets a thread choose which of its
 * coming allocations throws bad_alloc.
 */
#include "failing_memory.h"

#include <cstdlib>
#include <new>

thread_local int oxu::allocations_left = -1;

void* operator new(std::size_t size) {
  // With 2 left, two allocations succeed, the third fails, and the count rests at -1, where
  // nothing fails.
  const bool fails = oxu::allocations_left >= 0 && oxu::allocations_left-- == 0;
  void* const memory = fails ? nullptr : std::malloc(size);
  return memory ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
