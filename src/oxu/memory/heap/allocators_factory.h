/*
 * Declares a factory in which both methods lead to CreateAllocator; a heap allocator is simply one
 * created with flags 0.
 */
#pragma once

#include <oxu/memory/allocators_factory.h>
#include <oxu/runtime/implements.h>

namespace oxu {

class AllocatorsFactory : public Implements<IAllocatorsFactory> {
 public:
  explicit AllocatorsFactory(IServiceLocator*) {}

  result_t CreateAllocator(std::uint32_t flags, IAllocator** out) override;
  result_t CreateHeapAllocator(IAllocator** out) override { return CreateAllocator(0, out); }
};

}  // namespace oxu
