/*
 * Checks the ownership and layout rules of three small value types: an optional, a non-owning
 * range and a string of fixed capacity. The cases aim at edges such as moving from a full or empty
 * optional, a constructor that throws, null and NUL-holding texts, and appending to a string that
 * is nearly full.
 */
#include <gtest/gtest.h>

#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/value/optional.h>
#include <oxu/runtime/value/range.h>
#include <memory>
#include <string>
#include <vector>

namespace oxu {
namespace {

using std::literals::operator""sv;

TEST(OptionalTest, LeavesNothingBehindWhenMoved) {
  using Optional = optional_t<std::unique_ptr<int>>;
  Optional full = std::make_unique<int>(1);
  Optional other = std::make_unique<int>(2);

  other = std::move(full);  // both held a value
  EXPECT_FALSE(full);
  EXPECT_EQ(**other, 1);

  full = std::move(other);
  EXPECT_FALSE(other);
  EXPECT_EQ(**full, 1);

  Optional& same = full;
  // The reference makes this a move onto itself, which must not destroy the value first.
  full = std::move(same);
  EXPECT_EQ(**full, 1);

  // The source is empty by now, so the assignment has to end the value held here.
  full = std::move(other);
  EXPECT_FALSE(full);
  EXPECT_THROW(full.value(), std::bad_optional_access);
}

TEST(OptionalTest, IsEmptyAfterAValueThatCannotBeMade) {
  struct Refuses {
    Refuses() = default;
    Refuses(const Refuses&) { throw 1; }
  };
  optional_t<Refuses> optional;
  optional.emplace();
  // The old value is ended before the new one is built. When that throws, the flag must already
  // say empty, or the destructor would end a value that isn't there.
  EXPECT_THROW(optional.emplace(Refuses()), int);
  EXPECT_FALSE(optional);
}

TEST(OptionalTest, HasItsFlagRightBehindTheValue) {
  // Both value bytes are 2, so a 1 at offset 2 can only be the flag.
  const optional_t<std::uint16_t> optional = std::uint16_t{0x0202};
  EXPECT_EQ(reinterpret_cast<const char*>(&optional)[sizeof(std::uint16_t)], 1);
}

TEST(RangeTest, TakesWhateverHoldsItsElements) {
  const auto size = [](range_t<const char*> text) { return text.size(); };
  EXPECT_EQ(size("abc"), 3u);
  EXPECT_EQ(size(static_cast<const char*>(nullptr)), 0u);
  // The length comes from the string object, so the NUL inside counts; a bare pointer is measured
  // up to its NUL.
  EXPECT_EQ(size(std::string("a\0c", 3)), 3u);
  EXPECT_EQ(size("ab"sv), 2u);
  EXPECT_EQ(range_t<const char16_t*>(u"\u00FCb").size(), 2u);

  const range_t<const char*> text = "abc";
  EXPECT_TRUE(text.starts_with("ab"));
  EXPECT_TRUE(text.starts_with(""));
  EXPECT_FALSE(text.starts_with("abcd"));
  EXPECT_EQ(text, range_t<const char*>(std::string("abc")));

  std::vector<std::uint8_t> bytes(4);
  const range_t<> writable = bytes;
  writable[3] = 7;
  EXPECT_EQ(bytes[3], 7);
}

TEST(FixedStringTest, TakesOnlyWhatFits) {
  fixed_string_t<4> text;
  EXPECT_TRUE(text.append("abc"));
  EXPECT_FALSE(text.append("de"));
  EXPECT_EQ(text, "abc"sv);
  // With three of four characters used, the last byte holds the 1 that is left. At four characters
  // it drops to 0 and serves as the terminator.
  EXPECT_EQ(text.c_str()[4], 1);  // what is left
  EXPECT_TRUE(text.append('d'));
  EXPECT_STREQ(text.c_str(), "abcd");
  EXPECT_TRUE(text.assign(""));
  EXPECT_TRUE(text.empty());
}

}  // namespace
}  // namespace oxu
