/*
 * Checks how text views order, search, cut and convert, and how they mix with owning strings,
 * standard strings, C strings and ranges. Each ordering pair is compared from both sides, so that
 * compare, == and < have to agree with each other. Searches are asserted at compile time, which
 * also keeps those functions usable in constant expressions. The comparison that ignores ASCII
 * case comes last and orders characters above 0x7F differently from the plain one.
 */
#include <oxu/runtime/text/string_view.h>

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/range.h>

namespace oxu {
namespace {

TEST(StringView, OrdersByUnsignedCharactersAndThenByLength) {
  const struct {
    string_view_t a, b;
    // Exactly -1, 0 or 1, since the checks test for equality and negate the value for the swapped
    // pair. In the last case 0x80 comes after 'z' (0x7A); compared as signed characters it would
    // come before.
    int order;
  } cases[] = {{"ab", "abc", -1}, {"b", "abc", 1}, {"abc", "abc", 0},
               {"", "a", -1},     {"", "", 0},     {"\x80", "z", 1}};
  for (const auto& c : cases) {
    EXPECT_EQ(c.a.compare(c.b), c.order);
    EXPECT_EQ(c.b.compare(c.a), -c.order);
    EXPECT_EQ(c.a == c.b, c.order == 0);
    EXPECT_EQ(c.a < c.b, c.order < 0);
  }
}

TEST(StringView, OrdersWideTextLikeTheStandard) {
  static_assert(wstring_view_t(u"abcdef") < u"abcdeg" && wstring_view_t(u"b") > u"abcdef");
  const std::u16string text = u"0123456789abcdefghijklmnopqrstuvwxyz0123456789";
  // The text has 46 characters, so the last length covers all of it. Length 0 skips the inner loop
  // and is checked by the prefix comparison alone.
  for (std::size_t length : {0, 1, 15, 16, 17, 32, 46}) {
    for (std::size_t changed = 0; changed < length; ++changed) {
      const std::u16string a = text.substr(0, length);
      std::u16string b = a;
      // Greater than any character of the text, so b sorts after a wherever the change is. Read as
      // a signed 16-bit value it would be -1 and turn the order around.
      b[changed] = 0xFFFF;
      EXPECT_EQ(wstring_view_t(a).compare(b), -1) << length << " " << changed;
      EXPECT_EQ(wstring_view_t(b).compare(a), 1) << length << " " << changed;
    }
    EXPECT_EQ(wstring_view_t(text).substr(0, length).compare(text), length == 46 ? 0 : -1);
  }
}

TEST(StringView, Finds) {
  constexpr string_view_t text = "abcabc";
  static_assert(npos == 0xFFFFFFFF);
  static_assert(text.find('c') == 2 && text.find('c', 3) == 5 && text.find('x') == npos);
  static_assert(text.find('a', 6) == npos && text.find('a', 100) == npos);
  // The second search takes two characters of "bcd" and starts at 2, so it passes over the "bc" at
  // 1 and finds the one at 4.
  static_assert(text.find("bc") == 1 && text.find("bcd", 2, 2) == 4);
  static_assert(text.find("abcabca") == npos && text.find("bc", 2, 5) == npos);
  static_assert(text.find_first_of("cb") == 1 && text.find_first_of("xy") == npos);
  static_assert(text.find_last_not_of("bc") == 3 && text.find_last_not_of("abc") == npos);
  static_assert(text.rfind("abc") == 3 && text.find_last_of("ba") == 4);
}

TEST(StringView, CutsWithoutOverflow) {
  constexpr string_view_t text = "abcdef";
  EXPECT_EQ(text.substr(2), "cdef");
  // The count is cut to what is left. Adding it to the offset first would wrap around: 2 +
  // 0xFFFFFFFF is 1 in 32 bits.
  EXPECT_EQ(text.substr(2, npos), "cdef");
  EXPECT_EQ(text.substr(2, std::string::npos), "cdef");
  // An offset equal to the length is still valid and gives an empty view; one more throws.
  EXPECT_EQ(text.substr(6), "");
  EXPECT_THROW(text.substr(7), std::out_of_range);
}

TEST(StringView, TakesAllTextsAndComparesWithThem) {
  const string_t own = "text";
  const std::string standard = "text";
  const std::vector<char> characters(standard.begin(), standard.end());
  const char* c_text = "text";
  const char* null = nullptr;
  const range_t<const char*> range(own);
  for (string_view_t view : {string_view_t(own), string_view_t(standard), string_view_t(c_text),
                             string_view_t(characters), string_view_t(range)}) {
    EXPECT_TRUE(view == own && own == view && view == standard && standard == view);
    EXPECT_TRUE(view == c_text && c_text == view && view == std::string_view(c_text));
    EXPECT_TRUE(own == range && own == standard && standard == own && own == "text");
    EXPECT_TRUE(own < "texts" && "texts" > own && own != "texts");
  }
  EXPECT_TRUE(string_view_t(null).empty());
  EXPECT_EQ(std::string(own), standard);
  // Equal texts have to hash alike whichever of the two types holds them.
  EXPECT_EQ(std::hash<string_t>()(own), std::hash<string_view_t>()("text"));
}

TEST(AsciiComparison, FoldsOnlyAToZ) {
  const struct {
    string_view_t a, b;
    // "[" and "{" are 0x20 apart, just like "A" and "a", and so are "@" and "`", so folding by
    // that bit alone would make them equal. Characters above 0x7F sort before ASCII here: "\x80"
    // comes before "a", and "Z" after "\xFF".
    int order;
  } cases[] = {{"Content-Type", "content-tYPE", 0},
               {"A", "b", -1},
               {"a", "AB", -1},
               {"[", "{", -1},
               {"@", "`", -1},
               {"\xC4", "\xE4", -1},
               {"\x80", "a", -1},
               {"Z", "\xFF", 1},
               {"", "", 0}};
  for (const auto& c : cases) {
    EXPECT_EQ(text::CompareIgnoreCaseAscii(c.a, c.b), c.order) << c.a.data();
    EXPECT_EQ(text::CompareIgnoreCaseAscii(c.b, c.a), -c.order) << c.a.data();
    EXPECT_EQ(text::EqualsIgnoreCaseAscii(c.a, c.b), c.order == 0) << c.a.data();
  }
  EXPECT_TRUE(text::StartsWithIgnoreCaseAscii("HTTP/1.1", "http"));
  EXPECT_FALSE(text::StartsWithIgnoreCaseAscii("htt", "http"));
}

}  // namespace
}  // namespace oxu
