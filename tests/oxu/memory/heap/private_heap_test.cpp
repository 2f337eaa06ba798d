/*
 * Puts heaps made by a factory through what callers may ask of them: zeroed blocks, sizes at both
 * ends of the range and use from several threads. Each test gets its heap from the fixture, which
 * expects the object count to be back at zero afterwards, so no pointer to a heap may outlive the
 * test body.
 */
#include "oxu/memory/heap/private_heap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <thread>
#include <vector>

#include "oxu/memory/heap/allocators_factory.h"
#include "oxu/runtime/object/object.h"
#include "support/test_services.h"

namespace oxu {
namespace {

class PrivateHeapTest : public testing::Test {
 protected:
  void TearDown() override { EXPECT_EQ(ModuleObjectCounter.load(), 0); }

  ObjectPtr<IAllocator> Make(std::uint32_t flags) {
    const auto factory = Object<AllocatorsFactory>::New(nullptr);
    ObjectPtr<IAllocator> heap;
    EXPECT_EQ(factory->CreateAllocator(flags, heap.Ref()), sOk);
    return heap;
  }
};

TEST_F(PrivateHeapTest, OnlyNewBlocksOfZeroedHeapsAreFilled) {
  constexpr std::size_t kSize = 1000;
  const auto heap = Make(kAllocateZeroed);
  for (int round = 0; round < 10; ++round) {
    auto* const block = static_cast<std::uint8_t*>(heap->Alloc(kSize));
    EXPECT_EQ(std::count(block, block + kSize, 0), std::ptrdiff_t{kSize});
    // Dirty the block before it goes back, so that a later round that gets the same memory sees
    // 0xFF unless the heap clears it.
    std::fill_n(block, kSize, 0xFF);
    heap->Free(block);
  }
}

TEST_F(PrivateHeapTest, SizesAtTheLimits) {
  for (const std::uint32_t flags : {0u, kAllocateZeroed, 2u}) {
    const auto heap = Make(flags);
    void* const empty = heap->Alloc(0);
    EXPECT_TRUE(empty);
    EXPECT_FALSE(heap->Alloc(SIZE_MAX));
    EXPECT_FALSE(heap->Realloc(empty, SIZE_MAX)) << "and the block is still there";
    // Size zero frees the block and answers null, which is why it isn't freed again.
    EXPECT_FALSE(heap->Realloc(empty, 0));
    EXPECT_TRUE(heap->Realloc(nullptr, 1));
    heap->Free(nullptr);
  }
}

// What is left over at the end is found by the address sanitizer, unless the heap frees it.
TEST_F(PrivateHeapTest, ThreadsShareItAndLeaveTheirBlocksBehind) {
  const auto heap = Make(0);
  std::vector<std::thread> threads;
  for (std::uint32_t seed = 0; seed < 4; ++seed) {
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      std::vector<std::uint32_t*> blocks(50);
      for (int step = 0; step < 20000; ++step) {
        auto*& block = blocks[random() % blocks.size()];
        if (block) {
          ASSERT_EQ(*block, seed);
        }
        // An empty slot asks for 100, a used one for 0, 100, 200 or 300. After a 0 the slot is
        // null and the next visit allocates again.
        const std::size_t size = block ? random() % 4 * 100 : 100;  // now and then it is freed
        block = static_cast<std::uint32_t*>(heap->Realloc(block, size));
        if (block) *block = seed;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace oxu
