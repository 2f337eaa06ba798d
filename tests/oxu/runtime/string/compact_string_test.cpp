/*
 * Fixes the memory layout and growth of the compact string, and the wiping that the secure strings
 * add. Since wiped characters no longer belong to the text, these tests read the raw bytes of the
 * object or characters past its size.
 */
#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/text/secure_string.h>

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace oxu {
namespace {

template <class String>
std::string BytesOf(const String& text) {
  return std::string(reinterpret_cast<const char*>(&text), sizeof(text));
}

TEST(CompactString, KeepsElevenCharactersInline) {
  compact_string_t text("hello worl");
  // The last of the twelve bytes holds the free room: ten characters leave 1. With eleven it
  // becomes 0 and serves as the terminator too.
  EXPECT_EQ(BytesOf(text).substr(0, 12), std::string("hello worl\0\1", 12));
  text.push_back('d');
  EXPECT_EQ(BytesOf(text).substr(0, 12), std::string("hello world\0", 12));
  EXPECT_EQ(text.capacity(), 11u);
  text.push_back('!');
  EXPECT_EQ(text, "hello world!");
  // Twice 11 is 22; with the terminator that makes 23, rounded up to a block of 24, which holds 23
  // characters.
  EXPECT_EQ(text.capacity(), 23u);
}

TEST(CompactString, GrowsByHalfOfWhatIsNeededOrDoubles) {
  compact_string_t text;
  text.append(std::string(11, 'a'));
  text.append(std::string(20, 'b'));
  EXPECT_EQ(text.capacity(), 31u);  // 11 + 20
  text.append("c");
  EXPECT_EQ(text.capacity(), 63u);  // 2 * 31, in a block of even size
}

TEST(CompactString, RefusesWhatIsTooLong) {
  compact_string_t text("text");
  // With the four characters present this makes 0xFFFFFFFE, which must be refused before the
  // literal is read. These strings report std::bad_alloc where string_t throws std::length_error.
  EXPECT_THROW(text.append("", 0xFFFFFFFD - 3), std::bad_alloc);
  EXPECT_THROW(text.assign("", std::size_t{1} << 32), std::bad_alloc);
  EXPECT_EQ(text, "text");
  secure_string_t secret("text");
  EXPECT_THROW(secret.prepare(0xFFFFFFFE), std::bad_alloc);
  secure_wstring_t wide(u"text");
  EXPECT_THROW(wide.append(u"", 0x7FFFFFFD - 3), std::bad_alloc);
  EXPECT_EQ(secret, "text");
  EXPECT_EQ(wide, u"text");
}

TEST(SecureString, GrowsAsItsFormsDo) {
  secure_wstring_t wide(u"abcde");
  EXPECT_EQ(wide.capacity(), 5u);
  wide.push_back(u'f');
  EXPECT_EQ(wide.capacity(), 11u);

  secure_string_t narrow("short");
  char* const room = narrow.prepare(20);
  // Twenty characters and a terminator need 21, rounded up to an even block of 22, which leaves a
  // capacity of 21.
  EXPECT_EQ(narrow.capacity(), 21u);
  EXPECT_EQ(narrow.size(), 20u);
  EXPECT_EQ(room, narrow.data());
  EXPECT_EQ(room[20], '\0');
}

TEST(SecureString, WipesWhatItCutsOff) {
  // The first text fits inline and the second needs a block, so both places are checked for
  // wiping.
  for (const std::string text : {"password", "a password that needs a block"}) {
    secure_string_t secret(text);
    secret.set_size(3);
    EXPECT_EQ(secret, text.substr(0, 3));
    EXPECT_EQ(std::string(secret.data() + 3, text.size() - 3), std::string(text.size() - 3, '\0'));
    secret = "p";
    // The two characters left over from the previous three must be zero after a shorter text is
    // assigned.
    EXPECT_EQ(secret.data()[1] + secret.data()[2], 0);
  }
}

TEST(SecureString, WipesInlineTextThatMovesAway) {
  // The string is built in a plain array so that its bytes can still be searched after the move
  // and after the destructor.
  alignas(secure_string_t) char storage[sizeof(secure_string_t)];
  const auto holds = [&](const char* text) {
    return std::string(storage, sizeof(storage)).find(text) != std::string::npos;
  };
  auto* secret = new (storage) secure_string_t("password");
  EXPECT_TRUE(holds("password"));
  const secure_string_t moved(std::move(*secret));
  EXPECT_EQ(moved, "password");
  // Searches for "ass" and not the whole word, so a leftover is found even if only the first
  // character was overwritten.
  EXPECT_FALSE(holds("ass"));

  *secret = "password";
  // The longer text moves into a block, and the inline copy it leaves behind must be wiped.
  secret->append(" in a block");
  EXPECT_FALSE(holds("ass"));
  EXPECT_EQ(*secret, "password in a block");

  *secret = secure_string_t("password");
  secret->~secure_string_t();
  EXPECT_FALSE(holds("ass"));
}

}  // namespace
}  // namespace oxu
