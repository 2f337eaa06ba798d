/*
 * Checks a variant that names its content by a numeric tag and can hold a value, a vector or a
 * reference to a value elsewhere. One test assigns each sample over each other sample along three
 * paths: copy, move, and a raw address with a tag. The others look at what happens to the content
 * that is replaced: references released, memory reused, and an empty variant when building the new
 * value fails. Allocation failures and object reference counts make these effects visible.
 */
#include <gtest/gtest.h>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/value/record.h>
#include <oxu/runtime/value/variant.h>

#include "support/counting_allocator.h"

namespace oxu::types {
namespace {

const char kLong[] = "a text that doesn't fit into a string itself";

struct Described {
  string_t text{kLong};
};
OXU_RECORD(Described, 0x12345678, text);

struct Outer {
  variant_t inner;
};
OXU_RECORD(Outer, 0x87654321, inner);

class Thing : public Implements<IObject> {};

// The count Release returns is the one before the call, since AddRef raised it first.
std::uint32_t ReferencesTo(IObject& object) {
  object.AddRef();
  return object.Release();
}

class VariantTest : public testing::Test {
 protected:
  string_t LongText() const { return string_t(kLong, Allocator(allocator_.get())); }

  // Lives in the fixture, so the texts local to a test are gone before it is.
  const ObjectPtr<CountingAllocator> allocator_ = MakeObject<CountingAllocator>();
};

TEST_F(VariantTest, KeepsEachTypeUnderItsTag) {
  static const std::uint8_t kBytes[] = {1, 2};
  const ObjectPtr<IObject> thing = MakeObject<Thing>();
  const struct {
    variant_t variant;
    // The tag adds flags to a type's number: a vector of std::uint8_t, number 7, has 0x1007.
    std::uint32_t tag;
  } kVariants[] = {
      {variant_t(), 0},
      {nullptr, 1},
      {true, 2},
      {std::int8_t{-1}, 3},
      {std::int16_t{-1}, 4},
      {std::int32_t{-1}, 5},
      {std::int64_t{-1}, 6},
      {std::uint8_t{1}, 7},
      {std::uint16_t{1}, 8},
      {std::uint32_t{1}, 9},
      {std::uint64_t{1}, 10},
      {0.5, 11},
      {datetime_t{1}, 12},
      {thing, 13},
      {LongText(), 14},
      {wstring_t(u"wide"), 15},
      {byte_range_t(kBytes, kBytes + 2), 16},
      {anyptr_t(Described()), 17},
      {vector_t<std::uint8_t>{1, 2}, 0x1007},
  };
  for (const auto& [variant, tag] : kVariants) {
    EXPECT_EQ(variant.tag(), tag);
    // Over each of the others, by copy, by move and by address.
    for (const auto& [other, other_tag] : kVariants) {
      // All three start with the other value, so the assignment must end that one properly before
      // or while it stores the new one.
      variant_t copied(other), moved(other), placed(other);
      copied = variant;
      moved = variant_t(variant);
      placed.AssignTyped(variant.data(), tag);
      for (const variant_t* result : {&copied, &moved, &placed}) {
        ASSERT_EQ(result->tag(), tag) << other_tag;
        variant.Visit([&]<class T>(const T& value) {
          if constexpr (std::is_same_v<T, anyptr_t>) {
            // A record is copied deeply, so its address must differ. A byte range owns nothing and
            // keeps pointing to the same bytes.
            EXPECT_NE(result->get_if<T>()->object(), value.object());
            EXPECT_EQ(result->get_if<T>()->template get<Described>().text, kLong);
          } else if constexpr (std::is_same_v<T, byte_range_t>) {
            EXPECT_EQ(result->get_if<T>()->data(), kBytes);
          } else {
            EXPECT_TRUE(*result->get_if<T>() == value);
          }
        });
      }
    }
  }
}

TEST_F(VariantTest, LeavesTheSourceOfAMoveEmpty) {
  const ObjectPtr<IObject> thing = MakeObject<Thing>();
  variant_t first = thing;
  EXPECT_EQ(ReferencesTo(*thing), 2u);
  variant_t second = std::move(first);
  // The reference only travels: the count stays at 2, for the local pointer and one variant.
  first = std::move(second);
  EXPECT_EQ(second.tag(), kVariantEmpty);
  EXPECT_EQ(ReferencesTo(*thing), 2u);
  first = std::uint32_t{1};
  EXPECT_EQ(ReferencesTo(*thing), 1u);
}

TEST_F(VariantTest, ReusesTheMemoryOfATextOfItsKind) {
  variant_t variant = LongText();
  const char* const block = variant.get_if<string_t>()->data();
  const string_t other = LongText();
  // From here on an allocation fails, so the assignment can succeed only by writing the text into
  // the block it already has.
  allocator_->FailAfter(0);
  variant = other;
  EXPECT_EQ(variant.get_if<string_t>()->data(), block);
}

TEST_F(VariantTest, IsEmptyWhenAnotherTypeCannotBeBuilt) {
  const variant_t text = LongText();
  variant_t number = std::uint32_t{1};
  allocator_->FailAfter(0);
  EXPECT_THROW(number = text, std::bad_alloc);
  // The number was ended before the text was built. The variant must not keep the old tag over a
  // half-made value.
  EXPECT_EQ(number.tag(), kVariantEmpty);
}

TEST_F(VariantTest, TakesAPartOfWhatItHolds) {
  variant_t variant = anyptr_t(Described());
  // The source lies inside the record this assignment destroys, so it has to be secured before the
  // old content goes. The move below has the same need.
  variant = variant.get_if<anyptr_t>()->get<Described>().text;
  EXPECT_EQ(*variant.get_if<string_t>(), kLong);

  variant = anyptr_t(Outer{.inner = std::uint32_t{5}});
  variant = std::move(variant.get_if<anyptr_t>()->get<Outer>().inner);
  EXPECT_EQ(*variant.get_if<std::uint32_t>(), 5u);
}

TEST_F(VariantTest, RefersToValuesElsewhere) {
  std::int32_t number = 1;
  variant_t reference = variant_t::Reference(number);
  // 0x4000 marks a reference; the 5 is the number of std::int32_t. Copying a reference copies the
  // address, so a write through the copy reaches the variable.
  EXPECT_EQ(reference.tag(), 0x4005u);
  variant_t copy = reference;
  *copy.get_if<std::int32_t>() = 2;
  EXPECT_EQ(number, 2);

  string_t text = LongText();
  copy = variant_t::Reference(text);
  // Overwriting a reference must neither destroy nor assign to the text it refers to.
  copy = reference;  // the text stays
  EXPECT_EQ(text, kLong);
  copy.AssignTyped(&text, 0x400E);
  EXPECT_EQ(copy.get_if<string_t>(), &text);
}

TEST_F(VariantTest, IgnoresUnknownTags) {
  variant_t variant = std::uint32_t{1};
  // Holds numbers past 17 and flags put on types they don't go with. The address passed along is
  // never a matching value, so the variant must decide by the tag alone and stay as it is.
  for (const std::uint32_t tag : {18u, 0x1006u, 0x4012u, 0x5006u, 0x8000u}) {
    variant.AssignTyped(&tag, tag);
    EXPECT_EQ(variant.tag(), kVariantUint32);
  }
}

}  // namespace
}  // namespace oxu::types
