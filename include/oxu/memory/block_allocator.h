// Where the memory cache takes its memory: blocks that have a handle, and an address only while
// they are locked.
//
//   ObjectPtr<IBlockAllocatorsFactory> factory;  // CLSID_BlockAllocatorsFactory
//   ObjectPtr<IBlockAllocator> allocator;
//   factory->Create({}, allocator.Ref());
#pragma once

#include <cstdint>
#include <utility>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>

namespace oxu {

inline constexpr DirectClass CLSID_BlockAllocatorsFactory{0xB4A63A17};

using block_handle_t = std::intptr_t;

// What callers keep in a handle that names no block.
inline constexpr block_handle_t kNoBlock = -1;

// Any number of threads may use an allocator at once.
struct IBlockAllocator : Interface<0xF13CB91D> {
  // What the block holds at first is undefined. Answers whether there was memory for it.
  virtual bool AllocateBlock(std::uint32_t size, block_handle_t* handle) = 0;
  // `size` as it was allocated. The block must not be locked.
  virtual void FreeBlock(block_handle_t* handle, std::uint32_t size) = 0;
  // The address of the block, which holds until the block has been unlocked as many times as it was
  // locked. Null, and not locked, when it can't have one now.
  virtual void* LockBlock(block_handle_t* handle) = 0;
  virtual void UnlockBlock(block_handle_t* handle) = 0;
};

// Offered by what takes its blocks from another allocator.
struct IBlockAllocatorSource : Interface<0xADA10BBC> {
  virtual result_t GetBlockAllocator(IBlockAllocator** out) = 0;
};

// Keeps blocks of 64 KiB outside of the address space, save those that are locked or were lately:
// up to 2 GiB. Others are the ones of a direct allocator.
struct IMappedFileAllocator : Interface<0xBE2B4467> {
  struct Statistics {
    std::uint32_t blocks_in_use;
    std::uint16_t mapped_subsegments;  // of 16 blocks
    std::uint16_t open_sections;       // of 256 blocks
  };
  virtual result_t GetStatistics(Statistics* out) = 0;
};

// Each block is memory of its own from the system.
struct IDirectAllocator : Interface<0x36296F00> {
  struct Statistics {
    std::uint64_t blocks;
    std::uint64_t blocks_allocated;  // ever
  };
  virtual result_t GetStatistics(Statistics* out) = 0;
};

// Keeps freed blocks to hand them out again, zeroed. It does so for blocks of one size, that of its
// first one.
struct ICachedAllocator : Interface<0x1A706B56> {
  struct Statistics {
    std::uint32_t block_size;
    std::uint64_t blocks_in_use;
    std::uint64_t cached_blocks;
  };
  static constexpr std::uint64_t kKeepCachedBlocks = ~std::uint64_t{0};

  virtual result_t GetStatistics(Statistics* out) = 0;
  // Gives all but `cached_blocks` back to the system; kKeepCachedBlocks stands for the number of
  // the settings.
  virtual result_t Shrink(std::uint64_t cached_blocks) = 0;
};

struct CachedAllocatorSettings {
  enum ShrinkMode : std::uint32_t {
    kShrinkOnRequest = 0,
    kShrinkWhenUnused = 1,  // to keep_cached_blocks, when the last block in use is freed
  };

  std::uint64_t max_cached_blocks = 0;  // below 2^32
  std::uint64_t keep_cached_blocks = 0;
  std::uint32_t shrink_mode = kShrinkOnRequest;
};

// Which allocator to make, and its settings.
struct BlockAllocatorChoice {
  enum Type : std::uint32_t {
    kDefault = 0,
    kDefaultByName = 0xD0D4536E,
    kMappedFile = 0xB3967D5A,
    kDirect = 0xCC5C05D1,
    kCached = 0xD2B67BAB,  // with CachedAllocatorSettings
  };

  const void* settings = nullptr;
  std::uint32_t type = kDefault;
  ObjectPtr<IObject> owner;  // of the settings, if they have one
};

struct IBlockAllocatorsFactory : Interface<0x554CBC93> {
  // eNotSupported for an unknown type.
  virtual result_t Create(BlockAllocatorChoice choice, IBlockAllocator** out) = 0;
};

}  // namespace oxu
