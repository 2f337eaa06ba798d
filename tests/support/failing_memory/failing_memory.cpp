/*
 * Replaces the global operator new and delete with malloc and free, and counts down a number per
 * thread to pick the allocation that fails.
 */
#include "support/failing_memory/failing_memory.h"

#include <cstdlib>
#include <new>

thread_local int oxu::allocations_left = -1;

void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  // With 2, two allocations succeed and the third fails, which leaves -1.
  const bool fails = oxu::allocations_left >= 0 && oxu::allocations_left-- == 0;
  return fails ? nullptr : std::malloc(size);
}
void* operator new(std::size_t size) {
  void* const memory = operator new(size, std::nothrow);
  return memory ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
