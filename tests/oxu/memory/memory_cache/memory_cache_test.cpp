/*
 * Checks a memory cache manager and the caches it makes over storages held in memory, with budgets
 * small enough to count by hand. The fixture gives each manager an allocator that records the
 * memory in use and its peak, and the storages count their reads and writes. From these numbers a
 * test can tell which sectors were kept, saved or given up. The last two tests add threads that
 * wait for each other and a disk quota.
 */
#include <oxu/memory/memory_cache.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include "oxu/memory/memory_cache/memory_cache_manager_impl.h"
#include "oxu/runtime/process/live_objects.h"
#include "platform/memory/pages.h"
#include "platform/process/clock.h"
#include "platform/threads/thread.h"
#include "stored_bytes.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

constexpr std::uint32_t kSectorSize = 100;

class MemoryCache : public testing::Test {
 protected:
  ObjectPtr<MemoryCacheManagerImpl> MakeManager() {
    ObjectPtr<MemoryCacheManagerImpl> manager;
    EXPECT_EQ(Object<MemoryCacheManagerImpl>::CreateInstance(services_.locator.get(), manager),
              sOk);
    manager->SetBlockAllocator(allocator_.get());
    return manager;
  }

  // Takes the high limit in sectors and leaves the low one at 0. With a maximum age of 0 sectors
  // count as old at once, so ShrinkUsedMemory takes back those that aren't private.
  ObjectPtr<MemoryCacheManagerImpl> MakeManager(std::uint32_t sectors,
                                                std::uint64_t maximum_age = 0) {
    auto manager = MakeManager();
    const MemoryCacheLimits limits{0, sectors * kSectorSize, maximum_age};
    EXPECT_EQ(manager->SetLimits(&limits), sOk);
    return manager;
  }

  static ObjectPtr<IRandomAccessIO> MakeCache(MemoryCacheManagerImpl& manager,
                                              const ObjectPtr<StoredBytes>& backing,
                                              std::uint32_t priority = 128,
                                              std::uint32_t private_sectors = 0) {
    const CacheSourceSettings settings{
        .sector_size = kSectorSize, .private_sectors = private_sectors, .priority = priority};
    ObjectPtr<IRandomAccessIO> cache;
    EXPECT_EQ(manager.CreateCacheWithPriority(&settings, backing.get(), cache.Ref()), sOk);
    return cache;
  }

  TestServices services_;
  const ObjectPtr<MeasuredAllocator> allocator_ = MakeObject<MeasuredAllocator>();
};

result_t Write(const ObjectPtr<IRandomAccessIO>& cache, std::uint64_t position, std::size_t size) {
  Bytes bytes(size, 7);
  ByteRange range{bytes.data(), bytes.data() + size};
  return cache->WriteAt(position, &range);
}

// The settings are a low limit, a percentage of the usable memory, an absolute limit and an age.
// The smaller of the two upper bounds wins, and a percentage of 0 leaves the absolute one alone to
// count: with 16 GiB usable, 1 percent is 171798691 bytes, below the cap of 2^32 - 1. Limits that
// need more than 32 bits and a percentage of 101 are refused, and then the limits all read as 0.
TEST_F(MemoryCache, LimitsAreChecked) {
  constexpr std::uint64_t kTooMuch = std::uint64_t{1} << 32;
  std::uint64_t memory;
  ASSERT_EQ(platform::GetUsableMemory(&memory), platform::kNoError);
  const struct {
    MemoryCacheSettings3 settings;
    result_t result;
    std::uint64_t high;
  } cases[] = {
      {{1000, 0, 5000, 7}, sOk, 5000},
      {{1000, 50, 5000, 7}, sOk, 5000},
      {{1000, 1, kTooMuch - 1, 7}, sOk, std::min(memory / 100, kTooMuch - 1)},
      {{1000, 50, kTooMuch, 7}, eOutOfMemory, 0},
      {{kTooMuch, 50, 5000, 7}, eOutOfMemory, 0},
      {{1000, 101, 5000, 7}, eOutOfMemory, 0},
  };
  for (const auto& test : cases) {
    const auto manager = MakeManager();
    EXPECT_EQ(manager->Construct(&test.settings), test.result);
    MemoryCacheLimits2 limits;
    EXPECT_EQ(manager->GetLimits(&limits), sOk);
    EXPECT_EQ(limits.maximumCacheSize, test.high);
    EXPECT_EQ(limits.minimumCacheSize, test.result == sOk ? 1000u : 0u);
    EXPECT_EQ(limits.shrinkAgeLimit, test.result == sOk ? 7u : 0u);
  }
  const MemoryCacheLimits2 too_high{0, kTooMuch, 0};
  EXPECT_EQ(MakeManager()->SetLimits(&too_high), eOutOfMemory);
}

TEST_F(MemoryCache, WorksWithoutLimits) {
  const auto manager = MakeManager();
  const auto storage = MakeObject<StoredBytes>();
  const auto cache = MakeCache(*manager, storage);
  EXPECT_TRUE(services_.tracer->Contains(
      "cache\tAttempting to create cache from uninitialized MemoryCacheManager (pass correct "
      "MemoryCacheSettings2 to fix it)"));
  // With no limits set there is no memory to use, so the bytes reach the storage within the call:
  // 250 + 100 makes 350 without a flush.
  EXPECT_EQ(Write(cache, 250, 100), sOk);
  EXPECT_EQ(storage->bytes.size(), 350u);
  EXPECT_EQ(allocator_->peak, 0);
}

TEST_F(MemoryCache, RefusesSettingsThatMakeNoSense) {
  const auto manager = MakeManager(3);
  const auto storage = MakeObject<StoredBytes>();
  const CacheSourceSettings good{.sector_size = 1};
  const CacheSourceSettings no_sectors;
  ObjectPtr<IRandomAccessIO> cache;
  EXPECT_EQ(manager->CreateCache(&no_sectors, storage.get(), cache.Ref()), eInvalidArgument);
  EXPECT_EQ(manager->CreateCache(nullptr, storage.get(), cache.Ref()), eInvalidArgument);
  EXPECT_EQ(manager->CreateCache(&good, nullptr, cache.Ref()), eInvalidArgument);
  EXPECT_EQ(cache, nullptr);

  ASSERT_EQ(manager->CreateCache(&good, storage.get(), cache.Ref()), sOk);
  // Position 2^64 - 4 plus 5 bytes wraps round to 1, so the end has to be checked for overflow
  // before it is used.
  EXPECT_EQ(Write(cache, ~std::uint64_t{0} - 3, 5), eInvalidArgument);
}

TEST_F(MemoryCache, ReadingLeavesTheStorageAsItIs) {
  const auto manager = MakeManager(3);
  const auto storage = MakeObject<StoredBytes>(Bytes(250, 7));
  const CacheSourceSettings settings{.sector_size = kSectorSize,
                                     .flags = CacheSourceSettings::kWholeSectors};
  ObjectPtr<IRandomAccessIO> cache;
  ASSERT_EQ(manager->CreateCache(&settings, storage.get(), cache.Ref()), sOk);
  Bytes read(300);
  for (int i = 0; i < 2; ++i) {
    ByteRange range{read.data(), read.data() + read.size()};
    EXPECT_EQ(cache->ReadAt(0, &range), sOk);
    EXPECT_EQ(Bytes(range.begin, range.end), storage->bytes);
  }
  // Sectors 0, 1 and the half-filled 2 are read once each; the second round finds them in memory.
  // The buffer is longer than the storage, so the cache pulls the end of the range back to 250.
  EXPECT_EQ(storage->reads, 3);
  cache.reset();
  EXPECT_EQ(storage->bytes.size(), 250u);
  EXPECT_EQ(storage->writes, 0);
}

// Such a cache can't work on its storage instead, so whatever others do, its writes must not fail.
TEST_F(MemoryCache, KeepsMemoryFreeForCachesOfWholeSectors) {
  // Four caches with 2 private sectors each hold 8 of the 9. A fifth would make it 10 and is
  // refused.
  const auto manager = MakeManager(9);
  const auto make_whole = [&](ObjectPtr<IRandomAccessIO>& cache) {
    const CacheSourceSettings settings{.sector_size = kSectorSize,
                                       .private_sectors = 2,
                                       .flags = CacheSourceSettings::kWholeSectors};
    // Nothing else keeps this storage after the call, so the cache must hold its own reference to
    // it.
    return manager->CreateCache(&settings, MakeObject<StoredBytes>().get(), cache.Ref());
  };
  std::vector<ObjectPtr<IRandomAccessIO>> whole(4);
  for (auto& cache : whole) ASSERT_EQ(make_whole(cache), sOk);
  ObjectPtr<IRandomAccessIO> one_more;
  EXPECT_EQ(make_whole(one_more), eOutOfMemory);
  EXPECT_EQ(one_more, nullptr);

  // They may take what is free, but keep no more than what isn't needed.
  const auto first = MakeObject<StoredBytes>();
  const auto second = MakeObject<StoredBytes>();
  const auto greedy = MakeCache(*manager, first, 255, 5);
  const auto late = MakeCache(*manager, second, 255, 5);
  EXPECT_EQ(Write(greedy, 0, 7 * kSectorSize), sOk);
  EXPECT_EQ(Write(late, 0, 7 * kSectorSize), sOk);
  EXPECT_EQ(second->bytes.size(), 7 * kSectorSize);
  for (const auto& cache : whole) EXPECT_EQ(Write(cache, 0, 5 * kSectorSize), sOk);
  EXPECT_EQ(allocator_->peak, 9 * kSectorSize);

  // Three are left with 6 sectors, and 2 more make 8, so there is room again.
  whole.pop_back();
  EXPECT_EQ(make_whole(one_more), sOk);
}

TEST_F(MemoryCache, SomeTakeLittle) {
  const auto manager = MakeManager(100);
  const MemoryCacheLimits limits{.low = 3 * kSectorSize, .high = 100 * kSectorSize};
  ASSERT_EQ(manager->SetLimits(&limits), sOk);
  const CacheSourceSettings settings{
      .sector_size = kSectorSize,
      .private_sectors = 2,
      .flags = CacheSourceSettings::kWholeSectors | CacheSourceSettings::kLittleMemory};
  std::vector<ObjectPtr<StoredBytes>> storage;
  std::vector<ObjectPtr<IRandomAccessIO>> caches(4);
  for (auto& cache : caches) {
    storage.push_back(MakeObject<StoredBytes>());
    ASSERT_EQ(manager->CreateCache(&settings, storage.back().get(), cache.Ref()), sOk);
    // All four together write 80 sectors, which would fit below the high limit of 100. Still each
    // keeps 3 and saves the other 17 one by one.
    EXPECT_EQ(Write(cache, 0, 20 * kSectorSize), sOk);
  }
  EXPECT_EQ(allocator_->in_use, 4 * 3 * kSectorSize);
  for (const auto& each : storage) EXPECT_EQ(each->writes, 17);
}

TEST_F(MemoryCache, LowerPrioritiesGiveTheirMemoryFirst) {
  const auto manager = MakeManager(9);
  const std::uint32_t priorities[] = {3, 1, 2};
  std::vector<ObjectPtr<StoredBytes>> storage;
  std::vector<ObjectPtr<IRandomAccessIO>> caches;
  for (const std::uint32_t priority : priorities) {
    storage.push_back(MakeObject<StoredBytes>());
    caches.push_back(MakeCache(*manager, storage.back(), priority, 1));
    EXPECT_EQ(Write(caches.back(), 0, 3 * kSectorSize), sOk);
  }
  const auto saved = [&] {
    return std::vector{storage[0]->writes, storage[1]->writes, storage[2]->writes};
  };
  EXPECT_EQ(saved(), (std::vector{0, 0, 0}));

  // Two from each of the others, whose last sector is private.
  const auto asking = MakeCache(*manager, MakeObject<StoredBytes>(), 2);
  // Each row is what has been saved after one more sector is asked for. Priority 1 gives its 2,
  // then priority 2, and at last priority 3 gives 1, although the asking cache, itself of priority
  // 2, holds 4 sectors by then.
  const std::vector<int> expected[] = {{0, 1, 0}, {0, 2, 0}, {0, 2, 1}, {0, 2, 2}, {1, 2, 2}};
  for (std::uint64_t sector = 0; sector < 5; ++sector) {
    EXPECT_EQ(Write(asking, sector * kSectorSize, 1), sOk);
    EXPECT_EQ(saved(), expected[sector]);
  }
}

TEST_F(MemoryCache, ShrinksByAgeDownToTheLowLimit) {
  constexpr std::uint64_t kDay = 24 * 60 * 60 * platform::kTicksPerSecond;
  const auto manager = MakeManager(10, kDay);
  const auto storage = MakeObject<StoredBytes>();
  const auto cache = MakeCache(*manager, storage, 128, 2);
  EXPECT_EQ(Write(cache, 0, 8 * kSectorSize), sOk);
  EXPECT_EQ(manager->ShrinkUsedMemory(), sOk);
  EXPECT_EQ(allocator_->in_use, 8 * kSectorSize);

  // The age is left out and so is 0: now the sectors are old enough, and the low limit is what
  // stops the shrinking.
  MemoryCacheLimits limits{.low = 5 * kSectorSize, .high = 10 * kSectorSize};
  EXPECT_EQ(manager->SetLimits(&limits), sOk);
  EXPECT_EQ(manager->ShrinkUsedMemory(), sOk);
  EXPECT_EQ(allocator_->in_use, 5 * kSectorSize);

  // A high limit below what is in use shrinks at once. Private sectors stay.
  limits = {.low = 0, .high = 3 * kSectorSize};
  EXPECT_EQ(manager->SetLimits(&limits), sOk);
  // Age 0 and no low limit let it go past the 3 allowed, down to the 2 private ones.
  EXPECT_EQ(allocator_->in_use, 2 * kSectorSize);
  // 3 saves on the way from 8 to 5 and 3 more from 5 to 2.
  EXPECT_EQ(storage->writes, 6);
}

TEST_F(MemoryCache, WaitsForMemoryThatIsJustBeingTakenBack) {
  const auto manager = MakeManager(2);
  const CacheSourceSettings settings{.sector_size = kSectorSize,
                                     .flags = CacheSourceSettings::kWholeSectors};
  const auto storage = MakeObject<StoredBytes>();
  ObjectPtr<IRandomAccessIO> full;
  ObjectPtr<IRandomAccessIO> empty;
  ASSERT_EQ(manager->CreateCache(&settings, storage.get(), full.Ref()), sOk);
  ASSERT_EQ(manager->CreateCache(&settings, MakeObject<StoredBytes>().get(), empty.Ref()), sOk);
  // Both sectors of the budget now hold unsaved bytes of one cache, so the other gets memory only
  // when one of them is saved.
  ASSERT_EQ(Write(full, 0, 2 * kSectorSize), sOk);

  std::atomic<bool> saving = false;
  std::atomic<bool> go_on = false;
  // Holds the shrinking thread in the middle of a save until the test lets it go on. Once go_on is
  // set the wait returns at once, so a later save isn't held up. Answering false means that the
  // storage doesn't fail.
  storage->fails = [&] {
    saving = true;
    go_on.wait(false);
    return false;
  };
  // A jthread joins when it goes out of scope, so it is declared after the flags it uses.
  const std::jthread shrinking([&] { EXPECT_EQ(manager->ShrinkUsedMemory(), sOk); });
  WaitFor([&] { return saving.load(); });
  std::atomic<std::uint32_t> writer = 0;
  const std::jthread writing([&] {
    writer = platform::CurrentThreadId();
    EXPECT_EQ(Write(empty, 0, 1), sOk);
  });
  // Zero means that the thread hasn't started. The save may finish only after the writer has gone
  // to sleep, or the write could find free memory and the waiting would go untested.
  WaitFor([&] { return writer != 0; });
  WaitUntilAsleep(writer);
  go_on = true;
  go_on.notify_all();
}

// A quota for one cache. The caller says with each call how much it has reserved so far, and
// comparing that with used checks its bookkeeping.
class Quota : public Implements<IDiskQuota> {
 public:
  bool Reserve(std::uint64_t reserved, std::uint64_t required) override {
    EXPECT_EQ(reserved, used);
    if (used + required > limit) return false;
    used += required;
    return true;
  }
  void ReleaseReserved(std::uint64_t reserved, std::uint64_t size) override {
    EXPECT_EQ(reserved, used);
    used -= size;
  }

  std::uint64_t used = 0;
  std::uint64_t limit = 1000;
};

TEST_F(MemoryCache, GrowsWithinTheDiskQuota) {
  const auto quota = MakeObject<Quota>();
  services_.locator->Set(ObjectPtr<IDiskQuota>(quota));
  const auto manager = MakeManager(0);
  const auto storage = MakeObject<StoredBytes>(Bytes(500));
  auto cache = MakeCache(*manager, storage);

  // Each step starts from the size and the quota the last one left. The storage begins with 500
  // bytes and only growth beyond them is charged: 450 + 150 ends at 600 and costs 100. 901 more
  // would make 1001 of 1000, while 900 more is just enough. After the cut to 10 nothing is
  // charged, and growing to 700 then costs 200, not 690.
  const struct {
    const char* what;
    result_t result;
    std::uint64_t used;
  } steps[] = {
      {"write within", sOk, 0},
      {"write across the end", sOk, 100},
      {"write too much", eOutOfSpace, 100},
      {"set too large", eOutOfSpace, 100},
      {"set large", sOk, 1000},
      {"set small", sOk, 0},
      {"grow again", sOk, 200},
  };
  const auto run = [&](int step) {
    switch (step) {
      case 0:
        return Write(cache, 0, 500);
      case 1:
        return Write(cache, 450, 150);
      case 2:
        return Write(cache, 600, 901);
      case 3:
        return cache->SetSize(1501);
      case 4:
        return cache->SetSize(1500);
      case 5:
        return cache->SetSize(10);
      default:
        return Write(cache, 650, 50);
    }
  };
  for (int i = 0; i < 7; ++i) {
    EXPECT_EQ(run(i), steps[i].result) << steps[i].what;
    EXPECT_EQ(quota->used, steps[i].used) << steps[i].what;
  }
  EXPECT_TRUE(services_.tracer->Contains("result = false, disk quota: 901 bytes aren't available"));

  // What could not be written isn't kept.
  storage->fails = [] { return true; };
  EXPECT_EQ(Write(cache, 700, 300), eMediaError);
  EXPECT_EQ(quota->used, 200u);
  cache.reset();
  EXPECT_EQ(quota->used, 0u);
}

}  // namespace
}  // namespace oxu
