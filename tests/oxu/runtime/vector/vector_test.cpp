/*
 * Checks the vector against std::vector with random operations, then its own promises one by one:
 * how capacity grows, which sizes it refuses, which allocator it carries and what is left after a
 * failure. Fragile elements and counting allocators are the instruments: the one counts living
 * objects and throws on demand, the other counts blocks. Many cases pass the vector a piece of
 * itself, which must work although the operation may move the elements.
 */
#include <oxu/runtime/value/vector.h>

#include <functional>
#include <memory>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/secure_string.h>

#include "support/counting_allocator.h"

namespace oxu {
namespace {

// Counts the living ones, and fails when told to. Moving it may fail like copying.
struct Fragile {
  explicit Fragile(int value = 0) : value(value) { ++alive; }
  // Throws before it counts itself, since an object whose constructor fails is never destroyed.
  // Declaring this copy constructor also leaves the type without a move constructor, so a move
  // lands here.
  Fragile(const Fragile& other) : value(other.value) {
    if (left == 0) throw std::runtime_error("fragile");
    --left;
    ++alive;
  }
  Fragile& operator=(const Fragile&) = default;
  ~Fragile() {
    --alive;
    last_destroyed = value;
  }
  bool operator==(const Fragile&) const = default;

  int value;
  static inline int alive = 0;
  // Copies still allowed. A negative value counts away from zero and so doesn't fail.
  static inline int left = -1;
  static inline int last_destroyed = 0;
};

template <class T>
T Make(int value) {
  // Text elements get a sentence too long for typical inline storage, so they own memory; numbers
  // are taken as they are.
  if constexpr (std::is_constructible_v<T, std::string>) {
    return T(std::to_string(value) + " is the text of this element");
  } else {
    return T(value);
  }
}

template <class T>
class AnyVector : public testing::Test {};
using ElementTypes = testing::Types<std::uint8_t, std::uint64_t, string_t, std::string, Fragile>;
TYPED_TEST_SUITE(AnyVector, ElementTypes);

TYPED_TEST(AnyVector, DoesWhatTheStandardVectorDoesAlsoWithItsOwnElements) {
  using Model = std::vector<TypeParam>;
  // The fixed seed gives the same sequence on each run, so a failure can be repeated.
  std::mt19937 random(7);
  const auto below = [&](std::size_t limit) { return random() % limit; };
  for (int round = 0; round < 200; ++round) {
    vector_t<TypeParam> vector;
    Model model;
    for (int step = 0; step < 30; ++step) {
      // Ranges up to and including the end. With from and length chosen so that their sum stays
      // within the size, empty ranges and ranges that reach the end occur too.
      const std::size_t position = below(model.size() + 1);
      const std::size_t from = below(model.size() + 1);
      const std::size_t length = below(model.size() - from + 1);
      // Copied before the operation, because the standard vector doesn't allow inserting a range
      // of its own elements.
      const Model piece(model.begin() + from, model.begin() + from + length);
      const TypeParam element = model.empty() ? Make<TypeParam>(step) : model[below(model.size())];
      // Points into the tested vector itself. It is valid only until the operation below changes
      // the vector.
      const auto* const own = vector.begin() + from;
      switch (below(8)) {
        case 0:
          vector.push_back(Make<TypeParam>(step));
          model.push_back(Make<TypeParam>(step));
          break;
        case 1:
          // There is no element at the end to refer to, which is also the case whenever the vector
          // is empty.
          if (from == model.size()) break;
          vector.push_back(vector[from]);
          model.push_back(TypeParam(model[from]));
          break;
        case 2:
          if (from == model.size()) break;
          EXPECT_EQ(vector.insert(vector.begin() + position, vector[from]) - vector.begin(),
                    position);
          model.insert(model.begin() + position, TypeParam(model[from]));
          break;
        case 3:
          EXPECT_EQ(vector.insert(vector.begin() + position, own, own + length) - vector.begin(),
                    position);
          model.insert(model.begin() + position, piece.begin(), piece.end());
          break;
        case 4:
          vector.append(own, own + length);
          model.insert(model.end(), piece.begin(), piece.end());
          break;
        case 5:
          EXPECT_EQ(vector.erase(own, own + length) - vector.begin(), from);
          model.erase(model.begin() + from, model.begin() + from + length);
          break;
        case 6:
          // Shrinks or grows depending on the draw: with 10 elements and from 3 it cuts to 5, with
          // 3 elements and from 3 it adds two.
          vector.resize(from + 2);
          model.resize(from + 2);
          break;
        case 7:
          vector.insert(vector.begin() + position, TypeParam(element));
          model.insert(model.begin() + position, element);
          break;
      }
      ASSERT_TRUE(std::equal(vector.begin(), vector.end(), model.begin(), model.end()));
      ASSERT_LE(vector.size(), vector.capacity());
    }
  }
}

TEST(Vector, GrowsByItsRule) {
  vector_t<int> vector;
  EXPECT_EQ(vector.data(), nullptr);
  vector.push_back(1);
  // The first block has room for 4, and the fifth element doubles it to 8.
  EXPECT_EQ(vector.capacity(), 4u);
  for (int i = 2; i <= 5; ++i) vector.push_back(i);
  EXPECT_EQ(vector.capacity(), 8u);

  const int ten[10] = {};
  vector_t<int> appended;
  appended.resize(3);
  appended.append(ten, ten + 10);
  // Doubling wouldn't reach 3 + 10, so the capacity is just what is needed.
  EXPECT_EQ(appended.capacity(), 13u);

  vector_t<int> full(types::Capacity{6});
  full.resize(6);
  full.push_back(1);
  EXPECT_EQ(full.capacity(), 12u);

  vector_t<int> roomy(types::Capacity{10});
  roomy.resize(3);
  // A copy takes room for the elements, not for the spare capacity of its source.
  EXPECT_EQ(vector_t<int>(roomy).capacity(), 3u);
  // 3 elements and 7 more fill the 10 exactly; an eighth doesn't fit.
  EXPECT_TRUE(roomy.HasUnusedCapacity(7));
  EXPECT_FALSE(roomy.HasUnusedCapacity(8));
  roomy.resize_uninitialized(11);
  EXPECT_EQ(roomy.capacity(), 11u);
  EXPECT_EQ(vector_t<int>(vector_t<int>()).data(), nullptr);
}

TEST(Vector, RefusesTooManyElements) {
  vector_t<std::uint32_t> vector(3);
  const std::uint32_t* const begin = vector.data();
  // Serves only to form a huge length, since 3 + 0x3FFFFFFF elements are past the limit. The
  // length must be checked before an element is read. The limit shows at 0x40000000 elements,
  // which are 2^32 bytes; 2^62 of them would wrap to 0 bytes in 64 bits.
  const std::uint32_t* const far = begin + 0x3FFFFFFF;
  const struct {
    const char* error;
    std::function<void()> operation;
  } cases[] = {
      {"vector::reserve", [&] { vector.reserve(0x40000000); }},
      {"vector::append", [&] { vector.resize(0x40000000); }},
      {"vector::append", [&] { vector.append(begin, far); }},
      {"vector::append", [&] { vector.append_zeroed(std::size_t{1} << 62); }},
      {"vector::insert", [&] { vector.insert(begin, begin, far); }},
  };
  for (const auto& c : cases) {
    try {
      c.operation();
      ADD_FAILURE() << c.error;
    } catch (const std::length_error& error) {
      EXPECT_STREQ(error.what(), c.error);
    }
  }
  // A refused operation has changed neither size nor content.
  EXPECT_EQ(vector, vector_t<std::uint32_t>(3));
}

TEST(Vector, BytesAreAddedZeroedOrFilled) {
  vector_t<std::uint8_t> bytes;
  bytes.append_zeroed(0);  // without a block
  bytes.append_filled(2, 7);
  bytes.append_zeroed(2);
  EXPECT_EQ(bytes, (vector_t<std::uint8_t>{7, 7, 0, 0}));
}

TEST(Vector, CarriesTheAllocatorOfItsSource) {
  const auto first = MakeObject<CountingAllocator>();
  const auto second = MakeObject<CountingAllocator>();
  {
    const vector_t<int> source({1, 2, 3}, Allocator(first.get()));
    vector_t<int> target({4}, Allocator(second.get()));
    // The copy brings the allocator of its source along, so the old block goes back to the second
    // allocator, whose balance falls to 0.
    target = source;
    EXPECT_EQ(target.allocator().get(), first.get());
    EXPECT_EQ(second->balance(), 0);
    const int* const block = target.data();
    vector_t<int> moved(std::move(target));
    EXPECT_EQ(moved.data(), block);
    EXPECT_TRUE(target.empty());
    // The moved-from vector is usable and still has the first allocator. That makes three blocks
    // there: source, moved and target.
    target.push_back(5);
    EXPECT_EQ(first->balance(), 3);

    first->FailAfter(0);
    EXPECT_THROW(moved.reserve(100), std::bad_alloc);
    // The vector is full, so this needs a new block, and the argument lies in the old one. The
    // failure must leave both untouched.
    EXPECT_THROW(moved.push_back(moved[0]), std::bad_alloc);
    EXPECT_EQ(moved, source);
  }
  EXPECT_EQ(first->balance(), 0);
}

TEST(Vector, LosesNothingWhenAnElementFails) {
  const auto memory = MakeObject<CountingAllocator>();
  {
    vector_t<Fragile> vector{Allocator(memory.get())};
    // Four elements fill the first block exactly, so the insertions below have to build a new one.
    for (int i = 1; i <= 4; ++i) vector.emplace_back(i);
    const std::function<void()> operations[] = {
        [&] { vector_t<Fragile> copy(vector); },
        [&] { vector.push_back(vector[0]); },
        [&] { vector.insert(vector.begin() + 2, vector[0]); },
        [&] { vector.reserve(10); },
    };
    for (const auto& operation : operations) {
      // Three copies succeed and the fourth throws. For the copied vector these are 1, 2 and 3;
      // they are undone in reverse, so 1 is the last one destroyed.
      Fragile::left = 3;
      EXPECT_THROW(operation(), std::runtime_error);
      EXPECT_EQ(Fragile::last_destroyed, 1);  // the last built is the first to go
      Fragile::left = -1;
      EXPECT_EQ(Fragile::alive, 4);
      // Only the vector's own block is left; the one for the failed operation has been freed.
      EXPECT_EQ(memory->balance(), 1);
      for (int i = 0; i < 4; ++i) EXPECT_EQ(vector[i].value, i + 1);
    }
  }
  EXPECT_EQ(Fragile::alive, 0);
}

TEST(Vector, ReleasesErasedObjectsOnce) {
  vector_t<ObjectPtr<CountingAllocator>> objects;
  for (int i = 0; i < 9; ++i) objects.push_back(MakeObject<CountingAllocator>());
  // Holds a second reference to each object, so the erased ones can still be asked for their
  // count.
  const vector_t<ObjectPtr<CountingAllocator>> all(objects);
  objects.erase(objects.begin() + 3, objects.begin() + 6);
  for (int i = 0; i < 9; ++i) {
    all[i]->AddRef();
    // i / 3 == 1 picks 3, 4 and 5, the erased ones. The objects moved down to close the gap must
    // have kept their count of 2.
    EXPECT_EQ(all[i]->Release(), i / 3 == 1 ? 1u : 2u) << i;
  }
}

TEST(Vector, OwnsObjectsOnTheProcessHeapInThreeWords) {
  types::vector_t<std::unique_ptr<int>, types::ProcessHeap> owned;
  // Begin, end and capacity take the three words; this allocator has no state to store.
  static_assert(sizeof(owned) == 3 * sizeof(void*));
  for (int i = 0; i < 5; ++i) owned.push_back(std::make_unique<int>(i));
  EXPECT_EQ(owned.capacity(), 8u);
  // Elements that can't be copied have to be moved down over the gap.
  owned.erase(owned.begin());
  EXPECT_EQ(*owned[0], 1);
}

TEST(SecureBytes, AreWipedBeforeTheirMemoryIsFreed) {
  // Looks at each block as it comes back.
  struct Inspector : CountingAllocator {
    void Free(void* block) override {
      // Must look before the base class gives the block back, since reading it afterwards would be
      // undefined.
      EXPECT_EQ(std::string(static_cast<char*>(block), 4), std::string(4, '\0'));
      ++freed;
      CountingAllocator::Free(block);
    }
    int freed = 0;
  };
  const auto memory = MakeObject<Inspector>();
  {
    secure_bytes_t bytes({1, 2, 3, 4}, WipingAllocator(memory.get()));
    // Outgrows the first block, which is freed here and must be wiped although the vector lives
    // on. The second comes back at the end of the scope, which makes two.
    bytes.push_back(5);
    bytes.clear();
  }
  EXPECT_EQ(memory->freed, 2);
}

}  // namespace
}  // namespace oxu
