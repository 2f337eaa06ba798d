/*
 * Turns a caller's choice into a new block allocator. Create runs Make inside Guarded and hands
 * the one reference it gets to the caller; Make picks the class by type and traces its pick. The
 * factory keeps no list of what it made, so each allocator lives by its own references.
 */
#include "oxu/memory/block_allocator/allocators_factory.h"

#include "oxu/memory/block_allocator/cached_allocator.h"
#include "oxu/memory/block_allocator/direct_allocator.h"
#include "oxu/memory/block_allocator/memory_mapped_file_allocator.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu::memory_cache {

result_t AllocatorsFactory::Create(BlockAllocatorChoice choice, IBlockAllocator** out) {
  return Guarded(tracer_, "cache\t", [&] {
    ObjectPtr<IBlockAllocator> allocator = Make(choice);
    // Make answers null for a type it doesn't know; out is then left untouched.
    if (!allocator) return eNotSupported;
    *out = allocator.relinquish();
    return sOk;
  });
}

ObjectPtr<IBlockAllocator> AllocatorsFactory::Make(const BlockAllocatorChoice& choice) const {
  switch (choice.type) {
    case BlockAllocatorChoice::kDefault:
    case BlockAllocatorChoice::kDefaultByName:
      Trace(tracer_, kTraceDebug) << "cache\tcreate memory mapped file allocator by default";
      return Object<MemoryMappedFileAllocator>::New(tracer_);
    case BlockAllocatorChoice::kMappedFile:
      Trace(tracer_, kTraceDebug) << "cache\tcreate memory mapped file allocator";
      return Object<MemoryMappedFileAllocator>::New(tracer_);
    case BlockAllocatorChoice::kDirect:
      Trace(tracer_, kTraceDebug) << "cache\tcreate direct allocator";
      return Object<DirectAllocator>::New();
    case BlockAllocatorChoice::kCached: {
      // The settings come without a type, so for kCached they must point to a
      // CachedAllocatorSettings. The allocator reads them only in its constructor, and they need
      // not outlive the call.
      if (!choice.settings) ThrowResultCodeException(eSettingsRequired);
      const auto& settings = *static_cast<const CachedAllocatorSettings*>(choice.settings);
      Trace(tracer_, kTraceDebug) << "cache\tcreate cached allocator: "
                                  << settings.keep_cached_blocks << "/"
                                  << settings.max_cached_blocks << ", shrink mode "
                                  << settings.shrink_mode;
      return Object<CachedAllocator>::New(settings);
    }
  }
  // The switch has no default case, so a value outside its list ends here.
  Trace(tracer_, kTraceError) << "cache\tunknown or unsupported at this platform allocator type: "
                              << choice.type;
  return nullptr;
}

IObject* CreateAllocatorsFactory(const ConstructionContext& context) {
  return Object<AllocatorsFactory>::New(GetTracer(context)).relinquish();
}

}  // namespace oxu::memory_cache
