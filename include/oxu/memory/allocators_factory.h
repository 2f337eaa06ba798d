// Allocators with a heap of their own.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/services.h>

namespace oxu {

inline constexpr FactoryClass CLSID_AllocatorsFactory{0x50346620};

inline constexpr std::uint32_t kAllocateZeroed = 1;

// The heap goes with the last reference to its allocator, and with it all that is still allocated:
// no need to free each block.
struct IAllocatorsFactory : Interface<0x8B877874> {
  // With kAllocateZeroed, new blocks are filled with zeros; what Realloc adds to a block is not.
  virtual result_t CreateAllocator(std::uint32_t flags, IAllocator** out) = 0;
  virtual result_t CreateHeapAllocator(IAllocator** out) = 0;  // without flags
};

}  // namespace oxu
