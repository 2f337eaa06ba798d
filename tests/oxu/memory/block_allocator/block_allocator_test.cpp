/*
 * Checks the mapped file, direct and cached block allocators through the interfaces that their
 * factory hands out. A block is known by a handle: it is allocated, locked to get its memory,
 * unlocked, and freed with the size it was allocated with. The tests write marks into blocks and
 * read them back later, and compare the allocators' statistics to see when mappings, memory and
 * cached blocks are kept or given up. The last test does this from several threads at once.
 */
#include <oxu/memory/block_allocator.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include "oxu/memory/block_allocator/allocators_factory.h"
#include "oxu/memory/block_allocator/memory_mapped_file_allocator.h"
#include "oxu/runtime/process/live_objects.h"
#include "support/test_services.h"

namespace oxu::memory_cache {
namespace {

constexpr std::uint32_t kBlockSize = MemoryMappedFileAllocator::kBlockSize;

class BlockAllocators : public testing::Test {
 protected:
  BlockAllocators() {
    ConstructionContext context;
    context.locator = services_.locator.get();
    // Adopt takes over the reference that the call returns, so none is left over.
    const auto factory = ObjectPtr<IObject>::Adopt(CreateAllocatorsFactory(context));
    EXPECT_EQ(QueryInterface(factory.get(), factory_), sOk);
  }

  // Creates an allocator and asks it for the interface T. The settings may be null for the types
  // that need none.
  template <class T = IBlockAllocator>
  ObjectPtr<T> Make(std::uint32_t type, const void* settings = nullptr) {
    ObjectPtr<IBlockAllocator> allocator;
    EXPECT_EQ(factory_->Create({settings, type, nullptr}, allocator.Ref()), sOk);
    ObjectPtr<T> out;
    EXPECT_EQ(QueryInterface(allocator.get(), out), sOk);
    return out;
  }

  // Declared before the factory and so destroyed after it, since the factory was built with a
  // locator from here.
  TestServices services_;
  ObjectPtr<IBlockAllocatorsFactory> factory_;
};

block_handle_t Allocate(IBlockAllocator& allocator, std::uint32_t size = kBlockSize) {
  block_handle_t block = kNoBlock;
  EXPECT_TRUE(allocator.AllocateBlock(size, &block));
  return block;
}

std::vector<block_handle_t> Allocate(IBlockAllocator& allocator, std::size_t count,
                                     std::uint32_t size) {
  std::vector<block_handle_t> blocks(count);
  for (block_handle_t& block : blocks) block = Allocate(allocator, size);
  return blocks;
}

// Writes the block's own handle into it, so blocks with different handles hold different bytes and
// a mix-up shows.
void Fill(IBlockAllocator& allocator, block_handle_t block) {
  void* const memory = allocator.LockBlock(&block);
  ASSERT_NE(memory, nullptr);
  std::memcpy(memory, &block, sizeof block);
  allocator.UnlockBlock(&block);
}

// Locks the block again, which may map it anew, and compares it with what Fill wrote. A failed
// lock counts as not filled.
bool IsFilled(IBlockAllocator& allocator, block_handle_t block) {
  void* const memory = allocator.LockBlock(&block);
  const bool same = memory && std::memcmp(memory, &block, sizeof block) == 0;
  allocator.UnlockBlock(&block);
  return same;
}

template <class T>
auto Statistics(T& allocator) {
  typename T::Statistics statistics;
  EXPECT_EQ(allocator.GetStatistics(&statistics), sOk);
  return statistics;
}

TEST_F(BlockAllocators, FactoryChoosesByType) {
  // Compared again at the end: neither released allocators nor failed creations may leave an
  // object behind.
  const std::int32_t living = ModuleObjectCounter;
  // The trace shows the number to keep before the maximum, hence "3/7" below.
  const CachedAllocatorSettings settings{.max_cached_blocks = 7, .keep_cached_blocks = 3};
  const struct {
    std::uint32_t type;
    const void* settings;
    iid_t own_interface;
    const char* trace;
  } cases[] = {
      {0, nullptr, IMappedFileAllocator::Id,
       "cache\tcreate memory mapped file allocator by default"},
      {0xD0D4536E, nullptr, IMappedFileAllocator::Id,
       "cache\tcreate memory mapped file allocator by default"},
      {0xB3967D5A, nullptr, IMappedFileAllocator::Id, "cache\tcreate memory mapped file allocator"},
      {0xCC5C05D1, nullptr, IDirectAllocator::Id, "cache\tcreate direct allocator"},
      {0xD2B67BAB, &settings, ICachedAllocator::Id,
       "cache\tcreate cached allocator: 3/7, shrink mode 0"},
  };
  for (const auto& test : cases) {
    // Without this, the first line would still be that of the previous case.
    services_.tracer->Clear();
    const ObjectPtr<IBlockAllocator> allocator = Make(test.type, test.settings);
    ObjectPtr<IObject> own;
    EXPECT_EQ(allocator->QueryInterface(test.own_interface, own.RefVoid()), sOk);
    EXPECT_EQ(services_.tracer->lines().front().text, test.trace);
  }

  ObjectPtr<IBlockAllocator> none;
  EXPECT_EQ(factory_->Create({nullptr, 5, nullptr}, none.Ref()), eNotSupported);
  EXPECT_TRUE(services_.tracer->Contains(
      "cache\tunknown or unsupported at this platform allocator type: 5"));
  EXPECT_EQ(factory_->Create({nullptr, 0xD2B67BAB, nullptr}, none.Ref()), eSettingsRequired);
  // A failed creation leaves the output pointer null.
  EXPECT_EQ(none, nullptr);
  EXPECT_EQ(ModuleObjectCounter, living);
}

TEST_F(BlockAllocators, MappedHandlesTellTheirPlace) {
  const auto allocator = Make<IMappedFileAllocator>(0);
  ObjectPtr<IBlockAllocator> blocks;
  ASSERT_EQ(QueryInterface(allocator.get(), blocks), sOk);
  const auto handles = Allocate(*blocks, 0x8000, kBlockSize);
  // The low 16 bits are the block's index and all bits above them are set, so these handles are
  // negative. Block 0x1234 ends in 1234.
  EXPECT_EQ(handles[0x0000], ~block_handle_t{0xFFFF});
  EXPECT_EQ(handles[0x1234], ~block_handle_t{0xFFFF} | 0x1234);

  // Beyond these, and for other sizes, a handle is half an address.
  for (const std::uint32_t size : {kBlockSize, 100u}) {
    block_handle_t other = Allocate(*blocks, size);
    // The sign tells the two kinds of handle apart.
    EXPECT_GE(other, 0);
    void* const memory = blocks->LockBlock(&other);
    // Halving loses nothing of an even address and leaves the top bit clear.
    EXPECT_EQ(reinterpret_cast<block_handle_t>(memory), other * 2);
    std::memset(memory, 1, size);
    blocks->FreeBlock(&other, size);
  }
  // The two other blocks were freed in the loop, so just the first 0x8000 are in use.
  EXPECT_EQ(Statistics(*allocator).blocks_in_use, 0x8000u);

  // What was freed last is used first.
  for (block_handle_t handle : {handles[0x305], handles[0x307]}) {
    blocks->FreeBlock(&handle, kBlockSize);
  }
  EXPECT_EQ(Allocate(*blocks), handles[0x307]);
  EXPECT_EQ(Allocate(*blocks), handles[0x305]);
}

TEST_F(BlockAllocators, BlocksSurviveThatTheirMappingsClose) {
  const auto allocator = Make<IMappedFileAllocator>(0);
  ObjectPtr<IBlockAllocator> blocks;
  ASSERT_EQ(QueryInterface(allocator.get(), blocks), sOk);
  // A subsegment has 16 blocks and a segment has 16 subsegments, so these 1280 blocks fill 80
  // subsegments in 5 segments. Allocating them opens no section yet.
  auto handles = Allocate(*blocks, 80 * 16, kBlockSize);
  EXPECT_EQ(Statistics(*allocator).open_sections, 0);
  // Locking one block in each subsegment is enough to map all 80.
  for (std::size_t i = 0; i < handles.size(); i += 16) Fill(*blocks, handles[i]);
  EXPECT_EQ(Statistics(*allocator).mapped_subsegments, 80);
  EXPECT_EQ(Statistics(*allocator).open_sections, 5);

  // This one allocation makes the allocator close 16 idle mappings, which leaves 64.
  handles.push_back(Allocate(*blocks));
  EXPECT_EQ(Statistics(*allocator).mapped_subsegments, 64);

  // The first subsegment is the only mapped one of its segment. The others stay in use.
  EXPECT_TRUE(IsFilled(*blocks, handles[0]));
  EXPECT_EQ(Statistics(*allocator).mapped_subsegments, 65);
  // Once its 16 blocks are all free, the subsegment is unmapped: 65 falls to 64.
  for (std::size_t i = 0; i < 16; ++i) blocks->FreeBlock(&handles[i], kBlockSize);
  EXPECT_EQ(Statistics(*allocator).mapped_subsegments, 64);
  EXPECT_EQ(Statistics(*allocator).open_sections, 5);
  for (std::size_t i = 16; i < 80 * 16; i += 16) EXPECT_TRUE(IsFilled(*blocks, handles[i])) << i;

  for (std::size_t i = 16; i < handles.size(); ++i) blocks->FreeBlock(&handles[i], kBlockSize);
  // One sum checks that all three counts are back at zero.
  const auto left = Statistics(*allocator);
  EXPECT_EQ(left.blocks_in_use + left.mapped_subsegments + left.open_sections, 0u);
}

// In bytes, as the system counts it. The figures in "status" lag behind before Linux 6.2.
std::size_t SharedMemoryInUse() {
  std::FILE* const status = std::fopen("/proc/self/smaps_rollup", "r");
  char line[256];
  std::size_t kilobytes = 0;
  while (std::fgets(line, sizeof line, status)) {
    if (std::sscanf(line, "Pss_Shmem: %zu", &kilobytes) == 1) break;
  }
  std::fclose(status);
  return kilobytes * 1024;
}

TEST_F(BlockAllocators, FreedMappedBlocksGiveTheirMemoryBack) {
  const ObjectPtr<IBlockAllocator> blocks = Make(0);
  // The test program may already use shared memory, so the limits below are relative to this.
  const std::size_t before = SharedMemoryInUse();
  auto handles = Allocate(*blocks, 256, kBlockSize);
  for (const block_handle_t handle : handles) Fill(*blocks, handle);
  // Fill writes just a few bytes into each block, yet whole blocks are expected to count.
  EXPECT_GE(SharedMemoryInUse(), before + 256 * kBlockSize);
  // One stays in each subsegment, and some others are spare.
  for (std::size_t i = 0; i < handles.size(); ++i) {
    if (i % 16 != 0) blocks->FreeBlock(&handles[i], kBlockSize);
  }
  // Of the 256 blocks 16 are still in use, one in each subsegment, so the limit of 40 leaves room
  // for 24 spare ones.
  EXPECT_LE(SharedMemoryInUse(), before + 40 * kBlockSize);
  for (std::size_t i = 0; i < handles.size(); i += 16) EXPECT_TRUE(IsFilled(*blocks, handles[i]));
}

TEST_F(BlockAllocators, CachedAllocatorKeepsWhatItMay) {
  const CachedAllocatorSettings settings{
      .max_cached_blocks = 2,
      .keep_cached_blocks = 1,
      .shrink_mode = CachedAllocatorSettings::kShrinkWhenUnused,
  };
  const auto allocator = Make<ICachedAllocator>(0xD2B67BAB, &settings);
  ObjectPtr<IBlockAllocator> blocks;
  ObjectPtr<IBlockAllocatorSource> source;
  ObjectPtr<IBlockAllocator> inner;
  ObjectPtr<IDirectAllocator> direct;
  ASSERT_EQ(QueryInterface(allocator.get(), blocks), sOk);
  ASSERT_EQ(QueryInterface(allocator.get(), source), sOk);
  // The inner allocator's statistics show which blocks really went back and which are merely
  // cached.
  ASSERT_EQ(source->GetBlockAllocator(inner.Ref()), sOk);
  ASSERT_EQ(QueryInterface(inner.get(), direct), sOk);

  auto handles = Allocate(*blocks, 4, 5000);
  for (const block_handle_t handle : handles) Fill(*blocks, handle);
  // The first two fill the cache and the third goes back. The inner allocator then has 3 blocks: 1
  // in use and 2 cached.
  for (int i = 0; i < 3; ++i) blocks->FreeBlock(&handles[i], 5000);
  EXPECT_EQ(Statistics(*allocator).block_size, 5000u);
  EXPECT_EQ(Statistics(*allocator).blocks_in_use, 1u);
  EXPECT_EQ(Statistics(*allocator).cached_blocks, 2u);
  EXPECT_EQ(Statistics(*direct).blocks, 3u);

  // A block of another size is no cached one, and is not cached.
  block_handle_t large = Allocate(*blocks, 50'000);
  std::memset(blocks->LockBlock(&large), 1, 50'000);
  blocks->FreeBlock(&large, 50'000);
  EXPECT_EQ(Statistics(*allocator).cached_blocks, 2u);

  block_handle_t again = Allocate(*blocks, 5000);
  // Four small blocks and the large one make 5. A sixth would mean that the cache was not used.
  EXPECT_EQ(Statistics(*direct).blocks_allocated, 5u);
  const auto* const bytes = static_cast<const char*>(blocks->LockBlock(&again));
  // The cached blocks had been filled, so a reused one must be cleared before it is handed out.
  EXPECT_TRUE(std::all_of(bytes, bytes + 5000, [](char byte) { return byte == 0; }));

  blocks->FreeBlock(&again, 5000);
  // Now no block is in use, so the cache shrinks from its maximum of 2 to the 1 that it keeps.
  blocks->FreeBlock(&handles[3], 5000);
  EXPECT_EQ(Statistics(*allocator).cached_blocks, 1u);
  // An explicit shrink to 0 gives up even the block that the cache would keep by itself.
  EXPECT_EQ(allocator->Shrink(0), sOk);
  EXPECT_EQ(Statistics(*direct).blocks, 0u);
}

// Threads take, check and free blocks at random: none may be given to two of them or lose its
// bytes.
TEST_F(BlockAllocators, BlocksBelongToOneUserAtATime) {
  // Only the cached allocator needs these. The threads together own far more than 20 blocks, so
  // blocks come both from the cache and from the inner allocator.
  const CachedAllocatorSettings settings{.max_cached_blocks = 20};
  for (const std::uint32_t type : {0xB3967D5A, 0xCC5C05D1, 0xD2B67BAB}) {
    const ObjectPtr<IBlockAllocator> allocator = Make(type, &settings);
    std::atomic<int> errors{0};
    std::vector<std::thread> threads;
    for (std::uint32_t thread = 1; thread <= 4; ++thread) {
      threads.emplace_back([&, thread] {
        struct Owned {
          block_handle_t handle;
          std::uint32_t mark;
        };
        std::vector<Owned> owned;
        // A fixed seed for each thread repeats its choices from run to run, though not how the
        // threads interleave.
        std::minstd_rand random(thread);
        // Checks the mark, frees the block and closes the gap with the last element. The argument
        // must be an element of owned, and is no longer valid afterwards if it was the last.
        const auto give_back = [&](Owned& block) {
          auto* const memory = static_cast<std::uint32_t*>(allocator->LockBlock(&block.handle));
          // Looks at one word in every 2048 bytes, the same ones that were written.
          for (std::size_t i = 0; i < kBlockSize / 4; i += 512) errors += memory[i] != block.mark;
          allocator->UnlockBlock(&block.handle);
          allocator->FreeBlock(&block.handle, kBlockSize);
          block = owned.back();
          owned.pop_back();
        };
        for (std::uint32_t turn = 0; turn < 1000; ++turn) {
          // The more blocks a thread owns, the likelier it frees one: never with none, 30 times in
          // 100 with 30, always with 100. So it owns about 50 on average and never more than 100.
          if (random() % 100 < owned.size()) {
            give_back(owned[random() % owned.size()]);
            continue;
          }
          // The mark is unique, as turns stay below 1000 and fit into the low 16 bits: thread 2 in
          // turn 5 writes 0x20005.
          Owned& block = owned.emplace_back(Owned{kNoBlock, thread << 16 | turn});
          if (!allocator->AllocateBlock(kBlockSize, &block.handle)) ++errors;
          auto* const memory = static_cast<std::uint32_t*>(allocator->LockBlock(&block.handle));
          for (std::size_t i = 0; i < kBlockSize / 4; i += 512) memory[i] = block.mark;
          allocator->UnlockBlock(&block.handle);
        }
        while (!owned.empty()) give_back(owned.front());
      });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(errors, 0) << type;
  }
}

}  // namespace
}  // namespace oxu::memory_cache
