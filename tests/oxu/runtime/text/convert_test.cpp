/*
 * Tests conversion between UTF-8 and UTF-16, strict and lossy, into several string types and into
 * a fixed buffer. The strict way keeps surrogates without a partner as three bytes each, so any
 * such text survives the way there and back. It refuses malformed UTF-8 and leaves the target
 * alone, while the lossy way puts U+FFFD in place of what it cannot convert.
 */
#include <gtest/gtest.h>

#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/text/secure_string.h>
#include <oxu/runtime/text/text_convert.h>
#include <string>

namespace oxu::text {
namespace {

using std::literals::operator""sv;

template <class String>
result_t Widen(string_view_t text, String& wide) {
  return ConvertEx<Utf8CharConverter, Utf16CharConverter>(text, wide);
}
template <class String>
result_t Narrow(wstring_view_t text, String& narrow) {
  return ConvertEx<Utf16CharConverter, Utf8CharConverter>(text, narrow);
}

// Long enough for the converters to leave and enter their fast path.
const std::string kAscii = "The quick brown fox jumps over the lazy dog";

TEST(TextConvertTest, KeepsEveryTextBothWays) {
  // The third and fourth rows hold the limits of each encoded length: U+007F takes one byte,
  // U+0080 to U+07FF two, U+0800 to U+FFFF three, and U+10000 to U+10FFFF four.
  const struct {
    std::string_view narrow;
    std::u16string_view wide;
  } kTexts[] = {
      {"", u""},
      {"\0x"sv, u"\0x"sv},
      {"\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF", u"\u007F\u0080\u07FF\u0800\uFFFF"},
      {"\xF0\x90\x80\x80\xF4\x8F\xBF\xBF", u"\U00010000\U0010FFFF"},
      // Surrogates without a partner: alone, swapped, and before a pair.
      {"\xED\xA0\x80z", u"\xD800z"},
      {"\xED\xB0\x80\xED\xA0\x80", u"\xDC00\xD800"},
      {"\xED\xA0\x80\xF0\x90\x80\x80", u"\xD800\xD800\xDC00"},
  };
  for (const auto& text : kTexts) {
    // Puts the text at the very start, after a long ASCII run, and after a run that was
    // interrupted by a two-byte character and taken up again.
    for (const std::string& before : {std::string(), kAscii, kAscii + "\xC3\xBC" + kAscii}) {
      const std::string narrow = before + std::string(text.narrow) + kAscii;
      std::u16string wide;
      ASSERT_EQ(Widen(narrow, wide), sOk) << narrow;
      EXPECT_NE(wide.find(text.wide), std::u16string::npos) << narrow;
      std::string back;
      ASSERT_EQ(Narrow(wide, back), sOk);
      EXPECT_EQ(back, narrow);
    }
  }
}

// The refusal of each, and what the lossy conversion makes of it: a good character after a bad
// sequence is never lost.
TEST(TextConvertTest, RefusesInvalidUtf8) {
  // A truncated but so far valid sequence becomes one U+FFFD: in "\xE2\x82<" the first two bytes
  // are replaced together and "<" stays. Where the second byte cannot follow the first, as 9F
  // after E0, each byte is replaced by itself, which gives three.
  const struct {
    std::string_view narrow;
    std::u16string_view lossy;
  } kTexts[] = {
      {"\xC0\xAF", u"\uFFFD\uFFFD"},                      // "/" in two bytes
      {"\xE0\x9F\xBF", u"\uFFFD\uFFFD\uFFFD"},            // two bytes would do
      {"\xF0\x8F\xBF\xBF", u"\uFFFD\uFFFD\uFFFD\uFFFD"},  // three would do
      {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},  // above 0x10FFFF
      {"\xF8\x88\x80\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD"},
      {"\x80", u"\uFFFD"},
      {"\xC3\"", u"\uFFFD\""},
      {"\xE2\x82<", u"\uFFFD<"},
      {"\xF0\x9F\x98>", u"\uFFFD>"},
      {"\xE2\xC3\xBC", u"\uFFFD\u00FC"},
      {"\xE2\x82", u"\uFFFD"},
  };
  for (const auto& text : kTexts) {
    const std::string narrow = kAscii + std::string(text.narrow);
    std::u16string wide = u"before";
    EXPECT_EQ(Widen(narrow, wide), eInvalidArgument) << narrow;
    // The valid ASCII ahead of the bad bytes must not show up in the target either.
    EXPECT_EQ(wide, u"before");
    EXPECT_THROW(ToWide(narrow), std::bad_cast);
    EXPECT_EQ(ToWideLossy(text.narrow), text.lossy) << narrow;
  }
}

TEST(TextConvertTest, LossyUtf8ReplacesSurrogatesWithoutPartner) {
  // EF BF BD is U+FFFD in UTF-8. The proper pair in between is kept and takes four bytes.
  EXPECT_EQ(ToUtf8Lossy(u"a\xD800z\U0001F600\xDC00"), "a\xEF\xBF\xBDz\xF0\x9F\x98\x80\xEF\xBF\xBD");
}

TEST(TextConvertTest, ConvertsIntoEveryString) {
  wstring_t wide = u"name: ";
  // Writes from index 6, the length of "name: ", and keeps what stands before it.
  EXPECT_EQ((ConvertEx<Utf8CharConverter, Utf16CharConverter>("gr\xC3\xBCn", wide, 6)), sOk);
  EXPECT_EQ(wide, u"name: gr\u00FCn");

  secure_string_t secret;
  EXPECT_EQ(Narrow(wide, secret), sOk);
  EXPECT_EQ(string_view_t(secret), "name: gr\xC3\xBCn");
  compact_string_t compact;
  EXPECT_EQ(Narrow(wide, compact), sOk);
  EXPECT_EQ(string_view_t(compact), "name: gr\xC3\xBCn");
  std::u16string copy;
  // With the same encoding on both sides the conversion amounts to a copy.
  EXPECT_EQ((ConvertEx<Utf16CharConverter, Utf16CharConverter>(wide, copy)), sOk);
  EXPECT_EQ(copy, wide);
}

TEST(TextConvertTest, StaysWithinTheRoomGiven) {
  char room[5];
  std::size_t written = 0;
  const auto convert = ConvertInto<Utf16CharConverter, Utf8CharConverter>;
  // Two letters and the three bytes of U+20AC fill the room of 5 exactly, so no terminator is
  // written.
  EXPECT_EQ(convert(u"ab\u20AC", room, sizeof(room), &written), sOk);
  EXPECT_EQ(std::string(room, written), "ab\xE2\x82\xAC");
  // This would need 3 + 3 = 6 bytes. The last character is left out whole rather than cut, and
  // written tells how much did fit.
  EXPECT_EQ(convert(u"abc\u20AC", room, sizeof(room), &written), eOutOfMemory);
  EXPECT_EQ(std::string(room, written), "abc");
}

TEST(TextConvertTest, WidensSingleAsciiCharacters) {
  wstring_t text = u"a";
  EXPECT_TRUE(AppendWidenedChar(text, 'b'));
  // A byte above 0x7F is no character by itself in UTF-8, so it is refused and the text stays as
  // it was.
  EXPECT_FALSE(AppendWidenedChar(text, '\xFC'));
  EXPECT_EQ(text, u"ab");
}

}  // namespace
}  // namespace oxu::text
