// Caches against plain byte vectors, under random operations.
#include <algorithm>
#include <atomic>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include "oxu/memory/memory_cache/memory_cache_manager_impl.h"
#include "stored_bytes.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using Random = std::minstd_rand;

constexpr std::uint32_t kRandomSectorSize = 32;

// With no low limit and no age, ShrinkUsedMemory may take back what isn't private. Zero sectors
// give a manager whose caches have to work without memory.
ObjectPtr<MemoryCacheManagerImpl> MakeManager(const TestServices& services,
                                              const ObjectPtr<MeasuredAllocator>& allocator,
                                              std::uint32_t sectors) {
  ObjectPtr<MemoryCacheManagerImpl> manager;
  EXPECT_EQ(Object<MemoryCacheManagerImpl>::CreateInstance(services.locator.get(), manager), sOk);
  manager->SetBlockAllocator(allocator.get());
  const MemoryCacheLimits limits{.low = 0, .high = sectors * kRandomSectorSize};
  EXPECT_EQ(manager->SetLimits(&limits), sOk);
  return manager;
}

// A cache and what it must hold.
class Checked {
 public:
  // The content must be what the backing holds at this moment, as it becomes the model. A braced
  // list is evaluated from left to right, so a seed draws the same settings again: 0 to 2 private
  // sectors, then a priority from 0 to 2.
  Checked(MemoryCacheManagerImpl& manager, std::uint32_t seed, std::uint32_t flags,
          IRandomAccessIO* backing, Bytes content)
      : random_(seed), model_(std::move(content)) {
    const CacheSourceSettings settings{.sector_size = kRandomSectorSize,
                                       .private_sectors = static_cast<std::uint32_t>(random_() % 3),
                                       .flags = flags,
                                       .priority = static_cast<std::uint32_t>(random_() % 3)};
    EXPECT_EQ(manager.CreateCacheWithPriority(&settings, backing, cache_.Ref()), sOk);
  }

  // Answers the operation's result; whatever that is, the bytes must be right.
  result_t DoSomething() {
    // Reaches up to 31 bytes behind the end, so that gaps and reads past the end occur. The added
    // sector also keeps the divisor above 0 for an empty model.
    const std::uint64_t position = random_() % (model_.size() + kRandomSectorSize);
    // Of 16 cases, 1 sets the size, 1 flushes, 5 write and the other 9 read.
    switch (random_() % 16) {
      case 0:
        return SetSize(position);
      case 1:
        return cache_->Flush();
      case 2:
      case 3:
      case 4:
      case 5:
      case 6:
        return Write(position);
      default:
        return Read(position);
    }
  }

  void CheckAll() {
    std::uint64_t size;
    ASSERT_EQ(cache_->GetSize(&size), sOk);
    ASSERT_EQ(size, model_.size());
    Bytes read(size);
    ByteRange range{read.data(), read.data() + size};
    ASSERT_EQ(cache_->ReadAt(0, &range), sOk);
    ASSERT_EQ(read, model_);
  }

  void Close() { cache_.reset(); }

  IRandomAccessIO* cache() const { return cache_.get(); }
  const Bytes& model() const { return model_; }

 private:
  result_t Read(std::uint64_t position) {
    // 0 to 127 bytes that aren't 0, so that the zeros of a gap must come from the cache and not
    // from the fresh buffer.
    Bytes read(random_() % (4 * kRandomSectorSize), 0xAA);
    ByteRange range{read.data(), read.data() + read.size()};
    const result_t result = cache_->ReadAt(position, &range);
    // The smaller value is taken off so that a position behind the end gives 0 and doesn't wrap
    // round: of 100 bytes, 10 are left at 90 and none at 110.
    const std::uint64_t left = model_.size() - std::min(model_.size(), position);
    const auto count = static_cast<std::uint64_t>(range.end - range.begin);
    EXPECT_LE(count, left);
    // A failed read may stop early, but the bytes it claims are compared all the same.
    if (Succeeded(result)) {
      EXPECT_EQ(count, std::min<std::uint64_t>(read.size(), left));
    }
    EXPECT_TRUE(std::equal(range.begin, range.end, model_.data() + position));
    return result;
  }

  result_t Write(std::uint64_t position) {
    Bytes written(random_() % (3 * kRandomSectorSize));
    for (std::uint8_t& byte : written) byte = static_cast<std::uint8_t>(1 + random_() % 255);
    ByteRange range{written.data(), written.data() + written.size()};
    const result_t result = cache_->WriteAt(position, &range);
    if (Succeeded(result)) {
      EXPECT_EQ(range.end, written.data() + written.size());
    }
    // First the size, then the part that was written: the cache reports that part in the end of
    // the range, also when it fails.
    if (Failed(result)) FollowSize();
    // Writing nothing behind the end must not grow the model, which the resize below would do.
    if (range.end == range.begin) return result;
    // Fills a gap with zeros, as the cache must: 10 bytes at 110 behind a size of 100 make 120,
    // with 100 to 109 zero.
    model_.resize(std::max(model_.size(), position + (range.end - range.begin)));
    std::copy(range.begin, range.end, model_.data() + position);
    return result;
  }

  result_t SetSize(std::uint64_t size) {
    const result_t result = cache_->SetSize(size);
    if (Succeeded(result)) model_.resize(size);
    return result;
  }

  // A write that failed behind the end may have left zeros there.
  void FollowSize() {
    std::uint64_t size;
    EXPECT_EQ(cache_->GetSize(&size), sOk);
    EXPECT_GE(size, model_.size());
    // The added bytes are zeros, and later reads check that the cache has them too.
    model_.resize(size);
  }

  Random random_;
  Bytes model_;
  ObjectPtr<IRandomAccessIO> cache_;
};

// 0 to 191 bytes, so a storage may be empty or end within a sector.
Bytes SomeBytes(Random& random) {
  Bytes bytes(random() % (6 * kRandomSectorSize));
  for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
  return bytes;
}

struct Conditions {
  const char* name;
  std::uint32_t flags;
  std::uint32_t sectors;  // of all caches
  bool storage_fails = false;
  bool memory_fails = false;
  bool can_be_cut = true;
};

class RandomOperations : public testing::TestWithParam<Conditions> {};

// For each seed, four caches share one manager and get 1500 random operations. Then failures are
// switched off, the caches are closed one after the other and the storages are compared with the
// models.
TEST_P(RandomOperations, CachesHoldWhatWasWritten) {
  const Conditions& conditions = GetParam();
  constexpr std::uint32_t kWhole = CacheSourceSettings::kWholeSectors;
  for (std::uint32_t seed = 1; seed <= 15; ++seed) {
    SCOPED_TRACE(seed);
    // The generator and the switch are declared before the allocator and the storages, whose hooks
    // refer to them. Drawing failures from the same generator as the operations makes a seed
    // repeat the whole run.
    Random random(seed);
    bool trouble = true;
    const auto sometimes = [&] { return trouble && random() % 8 == 0; };
    const TestServices services;
    const auto allocator = MakeObject<MeasuredAllocator>();
    if (conditions.memory_fails) allocator->fails = sometimes;
    auto manager = MakeManager(services, allocator, conditions.sectors);
    std::vector<ObjectPtr<StoredBytes>> storage;
    std::vector<std::unique_ptr<Checked>> caches;
    for (std::uint32_t i = 0; i < 4; ++i) {
      auto backing = MakeObject<StoredBytes>(SomeBytes(random));
      backing->can_be_cut = conditions.can_be_cut;
      if (conditions.storage_fails) backing->fails = sometimes;
      backing->is_filling_up = i % 2 == 0;
      if (!conditions.storage_fails) backing->most_at_once = 20;
      caches.push_back(std::make_unique<Checked>(*manager, random(), conditions.flags,
                                                 backing.get(), backing->bytes));
      storage.push_back(std::move(backing));
    }
    for (int i = 0; i < 1500 && !HasFailure(); ++i) {
      const result_t result = caches[random() % caches.size()]->DoSomething();
      if (!conditions.storage_fails && !conditions.memory_fails) {
        EXPECT_EQ(result, sOk);
      }
      if (random() % 50 == 0) manager->ShrinkUsedMemory();
    }
    // The budget must hold at every moment, not just at the end: 9 sectors are 288 bytes.
    EXPECT_LE(allocator->peak, std::int64_t{conditions.sectors} * kRandomSectorSize);

    // The last reads and the saves on closing must succeed, since a save that failed there would
    // leave the storage behind its model.
    trouble = false;
    for (std::size_t i = 0; i < caches.size(); ++i) {
      const auto& cache = caches[i];
      ASSERT_NO_FATAL_FAILURE(cache->CheckAll());
      cache->Close();
      Bytes stored = storage[i]->bytes;
      // Caches of whole sectors may leave 96 bytes for a model of 70, and a storage that can't be
      // cut may stay longer, so the surplus is dropped first. Where it can't be cut, only the
      // length is checked.
      if (conditions.flags & kWhole || !conditions.can_be_cut) {
        ASSERT_GE(stored.size(), cache->model().size());
        stored.resize(cache->model().size());
      }
      if (conditions.can_be_cut) {
        ASSERT_EQ(stored, cache->model());
      }
    }
    EXPECT_EQ(allocator->in_use, 0);
  }
}

// The names become part of the test names, so they must be unique and without spaces. 12 sectors
// are enough for the whole-sector caches, as 4 of them with up to 2 private ones need 8.
INSTANTIATE_TEST_SUITE_P(
    All, RandomOperations,
    testing::Values(
        Conditions{"NoMemory", 0, 0}, Conditions{"OneSector", 0, 1}, Conditions{"FewSectors", 0, 9},
        Conditions{"AllInMemory", 0, 1000},
        Conditions{"WholeSectors", CacheSourceSettings::kWholeSectors, 12},
        Conditions{"FailingStorage", 0, 9, true},
        Conditions{"FailingStorageAndNoMemory", 0, 0, true},
        Conditions{"FailingStorageOfWholeSectors", CacheSourceSettings::kWholeSectors, 12, true},
        Conditions{"FailingMemory", 0, 9, false, true}, Conditions{"AllFails", 0, 9, true, true},
        Conditions{.name = "StorageKeepsItsSize", .flags = 0, .sectors = 9, .can_be_cut = false}),
    [](const auto& info) { return std::string(info.param.name); });

// Much less memory than the threads ask for, so that they take it from each other all the time.
TEST(CachesOnThreads, ShareTheBudget) {
  constexpr std::uint32_t kSectors = 24;
  const TestServices services;
  const auto allocator = MakeObject<MeasuredAllocator>();
  const auto manager = MakeManager(services, allocator, kSectors);
  std::vector<std::thread> threads;
  for (std::uint32_t thread = 1; thread <= 8; ++thread) {
    threads.emplace_back([&, thread] {
      // Odd threads get caches of whole sectors. At most 2 private sectors in each of 4 make 8 of
      // the 24, so there is room for what they are promised.
      const std::uint32_t flags = thread % 2 * CacheSourceSettings::kWholeSectors;
      Random random(thread);
      for (int life = 0; life < 30; ++life) {
        const auto storage = MakeObject<StoredBytes>(SomeBytes(random));
        Checked cache(*manager, random(), flags, storage.get(), storage->bytes);
        for (int i = 0; i < 300; ++i) EXPECT_EQ(cache.DoSomething(), sOk);
        if (thread == 1) manager->ShrinkUsedMemory();
        cache.CheckAll();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_LE(allocator->peak, kSectors * kRandomSectorSize);
  EXPECT_EQ(allocator->in_use, 0);
}

// Saving a sector of the upper cache makes the lower one ask for memory, too.
TEST(CachesOnCaches, ShareTheBudget) {
  const TestServices services;
  const auto allocator = MakeObject<MeasuredAllocator>();
  // Six caches at a time share 7 sectors, two caches for each thread.
  const auto manager = MakeManager(services, allocator, 7);
  std::vector<std::thread> threads;
  for (std::uint32_t thread = 1; thread <= 3; ++thread) {
    threads.emplace_back([&, thread] {
      Random random(thread);
      for (int life = 0; life < 20; ++life) {
        const auto storage = MakeObject<StoredBytes>(SomeBytes(random));
        Checked lower(*manager, random(), 0, storage.get(), storage->bytes);
        Checked upper(*manager, random(), 0, lower.cache(), storage->bytes);
        for (int i = 0; i < 300; ++i) EXPECT_EQ(upper.DoSomething(), sOk);
        upper.CheckAll();
        // The order counts: the upper cache saves into the lower one, which then saves into the
        // storage. The lower model isn't kept up to date, so only the upper one is compared.
        upper.Close();
        lower.Close();
        EXPECT_EQ(storage->bytes, upper.model());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(allocator->in_use, 0);
}

// A piece of a storage that others use, too.
class Part : public Implements<IRandomAccessIO> {
 public:
  // 20 * 32 + 5 is 645, so part 1 starts 5 bytes into sector 20 and shares that sector with part
  // 0.
  static constexpr std::uint64_t kSize =
      20 * kRandomSectorSize + 5;  // the next one begins in a sector

  Part(ObjectPtr<IRandomAccessIO> whole, std::uint64_t index)
      : whole_(std::move(whole)), start_(index * kSize) {}

  // Positions aren't checked against kSize here; the caller must stay within the part, or it
  // reaches into the next one.
  result_t ReadAt(std::uint64_t position, ByteRange* range) override {
    return whole_->ReadAt(start_ + position, range);
  }
  result_t WriteAt(std::uint64_t position, ByteRange* range) override {
    return whole_->WriteAt(start_ + position, range);
  }
  result_t Flush() override { return whole_->Flush(); }
  result_t GetSize(std::uint64_t* size) override {
    *size = kSize;
    return sOk;
  }
  result_t SetSize(std::uint64_t) override { return eNotSupported; }

 private:
  const ObjectPtr<IRandomAccessIO> whole_;
  const std::uint64_t start_;
};

// When the lower cache asks for memory, the upper ones save their sectors into it.
TEST(CachesOnCaches, ShareTheLowerOne) {
  constexpr std::size_t kParts = 4;
  for (std::uint32_t seed = 1; seed <= 10; ++seed) {
    SCOPED_TRACE(seed);
    Random random(seed);
    const TestServices services;
    const auto allocator = MakeObject<MeasuredAllocator>();
    const auto manager = MakeManager(services, allocator, 3 + random() % 30);
    const auto storage = MakeObject<StoredBytes>(Bytes(kParts * Part::kSize));
    Bytes expected = storage->bytes;
    const CacheSourceSettings settings{.sector_size = kRandomSectorSize};
    ObjectPtr<IRandomAccessIO> lower;
    ASSERT_EQ(manager->CreateCache(&settings, storage.get(), lower.Ref()), sOk);
    std::vector<ObjectPtr<IRandomAccessIO>> parts;
    for (std::size_t i = 0; i < kParts; ++i) {
      parts.push_back(MakeObject<Part>(lower, i));
      // Even parts work on the lower cache directly, odd ones through an upper cache that takes
      // the part's place in the list and so must keep it alive.
      if (i % 2 == 0) continue;
      ObjectPtr<IRandomAccessIO> upper;
      ASSERT_EQ(manager->CreateCache(&settings, parts[i].get(), upper.Ref()), sOk);
      parts[i] = std::move(upper);
    }
    for (int i = 0; i < 2000; ++i) {
      const std::size_t part = random() % kParts;
      const std::uint64_t position = random() % Part::kSize;
      // Cut at the end of the part: at position 640 of 645 at most 5 bytes are left.
      Bytes bytes(std::min<std::uint64_t>(random() % 100, Part::kSize - position));
      ByteRange range{bytes.data(), bytes.data() + bytes.size()};
      const auto there = expected.begin() + part * Part::kSize + position;
      if (random() % 2 == 0) {
        std::generate(bytes.begin(), bytes.end(), random);
        ASSERT_EQ(parts[part]->WriteAt(position, &range), sOk);
        std::copy(bytes.begin(), bytes.end(), there);
      } else {
        ASSERT_EQ(parts[part]->ReadAt(position, &range), sOk);
        ASSERT_TRUE(std::equal(bytes.begin(), bytes.end(), there));
      }
    }
    // Upper caches go first, as they save into the lower one; only when that is gone too must the
    // storage hold everything.
    parts.clear();
    lower.reset();
    ASSERT_EQ(storage->bytes, expected);
    ASSERT_EQ(allocator->in_use, 0);
  }
}

}  // namespace
}  // namespace oxu
