// Makes the block allocators of <oxu/memory/block_allocator.h>.
#pragma once

#include <utility>

#include <oxu/memory/block_allocator.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>

namespace oxu::memory_cache {

class AllocatorsFactory : public Implements<IBlockAllocatorsFactory> {
 public:
  explicit AllocatorsFactory(ObjectPtr<ITracer> tracer) : tracer_(std::move(tracer)) {}

  result_t Create(BlockAllocatorChoice choice, IBlockAllocator** out) override;

 private:
  ObjectPtr<IBlockAllocator> Make(const BlockAllocatorChoice& choice) const;

  const ObjectPtr<ITracer> tracer_;
};

// For the module's table of classes.
IObject* CreateAllocatorsFactory(const ConstructionContext& context);

}  // namespace oxu::memory_cache
