/*
 * Checks the conversion between UTF-16 paths and native names: separators and surrogates, refusals
 * that leave the output untouched, and names that are not valid UTF-8 surviving the way there and
 * back.
 */
#include "platform/files/path.h"

#include <gtest/gtest.h>

namespace oxu::platform {
namespace {

TEST(NativePath, ConvertsTextAndBothSeparators) {
  // A lone surrogate is not refused but gets its three-byte form, D800 becoming ED A0 80.
  constexpr struct {
    std::u16string_view path;
    std::string_view native;
  } kCases[] = {
      {u"/var/x", "/var/x"},
      {u"dir\\sub/a", "dir/sub/a"},
      {u"/\u00E4\u20AC\U0001F600", "/\u00E4\u20AC\U0001F600"},
      {u"\xD800x", "\xED\xA0\x80x"},
  };
  for (const auto& [path, native] : kCases) {
    std::string result;
    EXPECT_EQ(NativePath(path, &result), kNoError);
    EXPECT_EQ(result, native);
  }
}

TEST(NativePath, RefusesWhatNamesNoFile) {
  std::string native = "untouched";
  EXPECT_EQ(NativePath(std::u16string_view(u"a\0b", 3), &native), kInvalidName);
  EXPECT_EQ(NativePath(u"", &native), kPathNotFound);
  EXPECT_EQ(native, "untouched");
}

// Whatever the bytes of a name, its text leads back to it.
TEST(WidePath, KeepsEveryName) {
  const std::string_view kNames[] = {
      "plain",     "\xFF\xFE",         "caf\xE9",          "\xC0\xAF",
      "a\\..\\b",  "\xED\xA0\x80\x80", "\xF0\x9F\x98\x80", "\xF0\x9F\x98",
      "\xE2\x82x", "\xED\xB1\x9C",     "\xF5\x80\x80\x80", "\xC3",
  };
  for (const std::string_view name : kNames) {
    const std::u16string wide = WidePath(name);
    // A backslash has to be represented differently, because NativePath would turn it into a slash
    // and "a\..\b" would come back as "a/../b".
    EXPECT_EQ(wide.find(u'\\'), wide.npos);
    std::string native;
    EXPECT_EQ(NativePath(wide, &native), kNoError);
    EXPECT_EQ(native, name);
  }
}

}  // namespace
}  // namespace oxu::platform
