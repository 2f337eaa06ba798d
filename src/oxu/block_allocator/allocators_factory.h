// Makes the block allocators of <oxu/block_allocator.h>.
#pragma once

#include <utility>

#include <oxu/block_allocator.h>
#include <oxu/implements.h>
#include <oxu/tracer.h>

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
