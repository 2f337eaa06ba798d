/*
 * Makes a new private heap for each request, zeroed if the flags say so, with failures returned as
 * result codes.
 */
#include "oxu/memory/heap/allocators_factory.h"

#include "oxu/memory/heap/private_heap.h"
#include "oxu/runtime/object/object.h"

namespace oxu {

result_t AllocatorsFactory::CreateAllocator(std::uint32_t flags, IAllocator** out) {
  return Guarded([&] {
    if (!out) ThrowCheckFailed();
    *out = nullptr;
    *out = Object<PrivateHeap>::New((flags & kAllocateZeroed) != 0).relinquish();
  });
}

}  // namespace oxu
