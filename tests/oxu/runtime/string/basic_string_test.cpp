/*
 * Holds the library's strings against std::basic_string and then pins down what the standard
 * leaves open. A random walk applies the same changes to a string and its model, for several
 * string types. The other tests use string_t and wstring_t to fix the inline capacity, growth,
 * allocator handling, error texts and behaviour when memory runs out. Counting allocators show
 * whether a block is held, and comparing data pointers shows whether a block was reused or handed
 * over.
 */
#include <oxu/runtime/text/basic_string.h>

#include <functional>
#include <random>
#include <string>
#include <utility>

#include <gtest/gtest.h>

#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/text/secure_string.h>

#include "support/counting_allocator.h"

namespace oxu {
namespace {

using CountedAllocator = Counted<CountingAllocator>;

// What all strings do, tried against the standard ones: every way to change a text, with pieces of
// other texts and of the string itself.
template <class String>
class AnyString : public testing::Test {};
using StringTypes = testing::Types<string_t, wstring_t, u32string_t, compact_string_t,
                                   secure_string_t, secure_wstring_t>;
TYPED_TEST_SUITE(AnyString, StringTypes);

TYPED_TEST(AnyString, DoesWhatTheStandardStringDoesAlsoWithItsOwnText) {
  using Char = typename TypeParam::value_type;
  using Model = std::basic_string<Char>;
  // The fixed seed repeats the same steps on each run, so a failure can be reproduced.
  std::mt19937 random(7);
  // Gives a number from 0 to limit - 1. The limit must not be 0, which is why the calls below add
  // 1 or 2 to sizes that may be 0.
  const auto below = [&](std::size_t limit) { return random() % limit; };

  for (int round = 0; round < 300; ++round) {
    TypeParam text;
    Model model;
    for (int step = 0; step < 30; ++step) {
      Model foreign(below(20), Char('a' + below(26)));
      const bool own = below(2);
      const std::size_t from = below((own ? model : foreign).size() + 1);
      // The terminator of its own text may be part of the piece.
      const std::size_t length = below((own ? model : foreign).size() - from + 2);
      // With the text "abc" and from 3, length is 0 or 1, and 1 takes just the terminator. Sizes
      // come from the model, which is sound because the checks after the last step found both
      // equal.
      const Char* const piece = (own ? std::as_const(text).data() : foreign.data()) + from;
      // Copied before the change, because piece may point into text, and the operation can move or
      // overwrite those characters.
      const Model expected(piece, length);
      const std::size_t position = below(model.size() + 1);
      switch (below(6)) {
        case 0:
          text.append(piece, length);
          model.append(expected);
          break;
        case 1:
          text.insert(position, piece, length);
          model.insert(position, expected);
          break;
        case 2:
          text.assign(piece, length);
          model = expected;
          break;
        case 3:
          text.push_back('!');
          model.push_back('!');
          break;
        case 4: {
          // Reaches from 0 to twice the size plus one, so the text shrinks as well as grows.
          const std::size_t size = below(2 * model.size() + 2);
          text.resize(size, '.');
          model.resize(size, '.');
          break;
        }
        case 5: {
          TypeParam copy(text);
          text = std::move(copy);
          // A string that was moved from must be empty and still usable: the next lines fill it
          // again and sometimes copy it back.
          EXPECT_TRUE(copy.empty());
          copy.push_back('x');
          if (below(2)) text = copy, model = Model(1, 'x');
          break;
        }
      }
      // Stops at the first difference, since the sizes and pieces of later steps depend on both
      // texts being equal.
      ASSERT_TRUE(text == model);
      ASSERT_EQ(text.size(), model.size());
      ASSERT_LE(text.size(), text.capacity());
      ASSERT_EQ(text.c_str()[text.size()], Char());
    }
  }
}

TEST(BasicString, LivesInlineAndThenDoubles) {
  string_t narrow(15, 'n');
  wstring_t wide(7, u'w');
  EXPECT_EQ(narrow.capacity(), 15u);
  EXPECT_EQ(wide.capacity(), 7u);
  narrow.push_back('n');
  wide.push_back(u'w');
  // One character too many doubles the capacity: 15 to 30, and 7 to 14 for wide text.
  EXPECT_EQ(narrow.capacity(), 30u);
  EXPECT_EQ(wide.capacity(), 14u);
  narrow.append(100, 'n');
  // 16 + 100 = 116 is more than twice 30, so the capacity is exactly what is needed. Shrinking the
  // text afterwards keeps the block.
  EXPECT_EQ(narrow.capacity(), 116u);
  narrow.resize(0);
  EXPECT_EQ(narrow.capacity(), 116u);
}

TEST(BasicString, ShortTextsNeverTouchTheAllocator) {
  const auto memory = MakeObject<CountingAllocator>();
  const Allocator allocator{ObjectPtr<IAllocator>(memory)};
  // Exactly fifteen characters, the most that fit inline; the "!" added later is the sixteenth and
  // needs the first block.
  string_t text("fifteen letters", allocator);
  string_t copy(text);
  string_t moved(std::move(copy));
  text = moved;
  EXPECT_EQ(memory->balance(), 0);
  text += "!";
  EXPECT_EQ(memory->balance(), 1);
  text = string_t();
  EXPECT_EQ(memory->balance(), 0);
}

TEST(BasicString, CarriesTheAllocatorOfItsSource) {
  const auto first = MakeObject<CountingAllocator>();
  const auto second = MakeObject<CountingAllocator>();
  {
    const string_t source(40, 's', Allocator(first.get()));
    string_t target(100, 't', Allocator(second.get()));
    // The target takes the allocator of the source along with the text, so its old block has to go
    // back to the second allocator first, as the balance shows.
    target = source;
    EXPECT_EQ(target.allocator().get(), first.get());
    EXPECT_EQ(second->balance(), 0);

    string_t roomy(100, 'r', Allocator(first.get()));
    const char* const block = roomy.data();
    // Here both strings use the same allocator and 40 characters fit into the 100, so the block is
    // kept.
    roomy = source;
    EXPECT_EQ(roomy.data(), block);
    EXPECT_EQ(roomy, source);

    // A move hands over the block itself; the source stays empty but keeps its allocator.
    string_t taken(std::move(roomy));
    EXPECT_EQ(taken.data(), block);
    EXPECT_EQ(roomy.allocator().get(), first.get());
    EXPECT_EQ(roomy, "");

    string_t small("small", Allocator(second.get()));
    // One string holds a block and the other lives inline, so swapping has to exchange texts,
    // allocators and the block without a copy of the long text.
    swap(taken, small);
    EXPECT_EQ(taken, "small");
    EXPECT_EQ(taken.allocator().get(), second.get());
    EXPECT_EQ(small, source);
    EXPECT_EQ(small.data(), block);
  }
  // Checked after the scope above, when all strings are gone and each block must be back with the
  // allocator it came from.
  EXPECT_EQ(first->balance(), 0);
  EXPECT_EQ(second->balance(), 0);
}

TEST(BasicString, StaysAsItWasWhenMemoryRunsOut) {
  const auto memory = MakeObject<CountingAllocator>();
  string_t text("short", Allocator(memory.get()));
  const std::string more(100, 'm');
  // From here on each request for memory fails. Growth has to get its new block before it touches
  // the old text, or "short" would not survive.
  memory->FailAfter(0);
  EXPECT_THROW(text.append(more), std::bad_alloc);
  EXPECT_THROW(text.insert(1, more), std::bad_alloc);
  EXPECT_THROW(text.assign(more), std::bad_alloc);
  EXPECT_THROW(text.resize(100), std::bad_alloc);
  EXPECT_FALSE(text.try_assign(more));
  EXPECT_THROW(string_t(more, Allocator(memory.get())), std::bad_alloc);
  EXPECT_EQ(text, "short");
  // Five characters fit inline, so this succeeds although no memory can be had.
  EXPECT_TRUE(text.try_assign("other"));
  EXPECT_EQ(text, "other");
}

// Runs the operation and returns the text of the expected error type, or "no error", which matches
// none of the expected texts. Exceptions of other types pass through and fail the test.
template <class Error>
std::string ErrorOf(const std::function<void()>& operation) {
  try {
    operation();
  } catch (const Error& error) {
    return error.what();
  }
  return "no error";
}

TEST(BasicString, RefusesWhatIsTooLongOrOutOfRange) {
  const string_t source = "text";
  string_t text = source;
  wstring_t wide = u"text";
  struct Case {
    const char* error;
    std::function<void()> operation;
  };
  // The lengths are far larger than the literals behind them, so each check must come before any
  // character is read. With four characters present, 0xFFFFFFFE - 3 more make 0xFFFFFFFF. The
  // length 1 << 32 would turn into 0 if it were cut to 32 bits before the check.
  const Case too_long[] = {
      {"oxu::basic_string_t constructor", [] { string_t("", npos); }},
      {"oxu::basic_string_t constructor", [] { string_t("", std::size_t{npos} + 5); }},
      {"oxu::basic_string_t fill constructor", [] { string_t(std::size_t{npos}); }},
      {"oxu::basic_string_t fill constructor", [] { wstring_t(std::size_t{0x7FFFFFFF}); }},
      {"oxu::basic_string_t::reserve_extra()", [&] { text.append("", 0xFFFFFFFE - 3); }},
      {"oxu::basic_string_t::reserve_extra()", [&] { text.append("", std::size_t{1} << 32); }},
      {"oxu::basic_string_t::reserve_extra()", [&] { wide.append(u"", 0x7FFFFFFE - 3); }},
      {"oxu::basic_string_t::reserve_extra()", [&] { text.resize(std::size_t{1} << 32); }},
      {"oxu::basic_string_t::resize_extra_at", [&] { text.assign("", std::size_t{1} << 32); }},
      {"oxu::basic_string_t::insert", [&] { text.insert(0, "", 0xFFFFFFFE - 3); }},
  };
  // The text has four characters: position 4 is its end and still valid, 5 is the first one
  // refused.
  const Case out_of_range[] = {
      {"oxu::basic_string_t::append()", [&] { string_t(source, 5, 1); }},
      {"oxu::basic_string_t::append()", [&] { source.substr(5); }},
      {"oxu::basic_string_t::assign", [&] { text.assign(source, 5, 1); }},
      {"oxu::basic_string_t::insert", [&] { text.insert(5, "x"); }},
  };
  for (const auto& c : too_long) EXPECT_EQ(ErrorOf<std::length_error>(c.operation), c.error);
  for (const auto& c : out_of_range) EXPECT_EQ(ErrorOf<std::out_of_range>(c.operation), c.error);
  EXPECT_EQ(text, source);
  EXPECT_EQ(wide, u"text");
}

TEST(BasicString, CutsAndJoins) {
  string_t text = "0123456789";
  EXPECT_EQ(text.substr(7), "789");
  EXPECT_EQ(string_t(text, 2, 3), "234");
  // A length of npos means up to the end, here two characters from position 8.
  EXPECT_EQ(string_t("x").assign(text, 8, npos), "89");
  EXPECT_EQ("<" + text.substr(0, 2) + text.substr(9) + ">", "<019>");
  EXPECT_EQ(text.erase(3, 4), "012789");
  EXPECT_EQ(text.erase(5, npos), "01278");
  // Unlike insert, erase ignores a position past the end and leaves the text alone.
  EXPECT_EQ(text.erase(9), "01278");
}

TEST(BasicString, WidensBytesAsSignedNumbers) {
  // The sign bit spreads into the upper byte: 0x7F stays 0x7F, but 0x80 becomes 0xFF80 and 0xFF
  // becomes 0xFFFF.
  const char bytes[] = {'a', '\x7F', '\x80', '\xFF'};
  EXPECT_EQ(wstring_t(bytes, bytes + 4), u"a\x7F\xFF80\xFFFF");
}

// A host may hand over a record that it has only filled with zeros.
TEST(BasicString, ComesToLifeInZeros) {
  alignas(string_t) char record[sizeof(string_t)] = {};
  auto& text = *reinterpret_cast<string_t*>(record);
  // No constructor has run, so these calls have to work on a record of zeros, even where they have
  // nothing to write.
  text.clear();
  text.resize(0);
  text.assign("", 0);
  EXPECT_EQ(text, "");
  const string_t copy(text);
  EXPECT_EQ(copy, "");
  text += "now it holds a text";
  EXPECT_EQ(text, "now it holds a text");
  // The array does not end the string's life by itself. The text is longer than 15 characters and
  // holds a block, so the destructor has to be called by hand.
  text.~string_t();
}

}  // namespace
}  // namespace oxu
