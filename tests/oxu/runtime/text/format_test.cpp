#include <oxu/runtime/text/format.h>

#include <gtest/gtest.h>

#include <limits>
#include <string>

namespace oxu {
namespace {

template <class Write>
std::string Narrow(const FormatSpec& spec, Write write) {
  string_t text = "<";
  const std::size_t written = write(StringFormatter(text, spec));
  EXPECT_EQ(written, text.size() - 1);
  return std::string(text);
}

TEST(FormatTest, WritesNumbers) {
  const struct {
    std::int64_t value;
    std::int32_t base;
    FormatSpec spec;
    const char* text;
  } kCases[] = {
      {0, 10, {}, "<0"},
      {0, 16, {.showbase = true}, "<0x0"},
      {255, 16, {.showbase = true}, "<0xff"},
      {8, 8, {.showbase = true}, "<010"},
      {255, 2, {.showbase = true}, "<11111111"},
      {35, 36, {}, "<z"},
      {36, 39, {}, "<10"},
      {-1, 2, {}, "<1111111111111111111111111111111111111111111111111111111111111111"},
      {255, 16, {.width = 8, .fill = '0', .showbase = true}, "<00000xff"},
      {255, 16, {.width = 8, .alignment = 0, .fill = '0', .showbase = true}, "<0x0000ff"},
      {255, 16, {.width = 8, .alignment = -1, .showbase = true}, "<0xff    "},
      {255, 16, {.width = 2, .showbase = true}, "<0xff"},
      // No single byte is an "ü".
      {255, 16, {.width = 8, .fill = 0xFC}, "<ff"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(Narrow(test.spec, [&](auto f) { return f.WriteUnsigned(test.value, test.base); }),
              test.text);
  }
}

TEST(FormatTest, OnlyDecimalNumbersHaveASign) {
  const auto write = [](auto value, const FormatSpec& spec) {
    return Narrow(spec, [=](auto f) { return f.WriteSigned(value); });
  };
  constexpr std::int32_t kSmallest = std::numeric_limits<std::int32_t>::min();
  EXPECT_EQ(write(-5, {.showbase = true}), "<-5");
  EXPECT_EQ(write(-5, {.base = 16}), "<fffffffb");
  EXPECT_EQ(write(kSmallest, {}), "<-2147483648");
  EXPECT_EQ(write(std::numeric_limits<std::int64_t>::min(), {}), "<-9223372036854775808");
  EXPECT_EQ(write(-5, {.width = 4, .alignment = 0, .fill = '0'}), "<-005");
}

TEST(FormatTest, ArgumentsBringTheirOwnFormat) {
  string_t narrow;
  StringFormatter(narrow, {.width = 20}).WriteFormatted(Hex(eInvalidArgument));
  EXPECT_EQ(narrow, "80000046");
  compact_string_t compact;
  CompactStringFormatter(compact).WriteFormatted(Hex(0x41));
  EXPECT_EQ(string_view_t(compact), "00000041");
  wstring_t wide;
  WideStringFormatter(wide).WriteFormatted(Dec(7, 2));
  EXPECT_EQ(wide, u"07");
}

TEST(FormatTest, CutsAndPadsText) {
  const char not_terminated[] = {'a', 'b', 'c'};
  EXPECT_EQ(
      Narrow({.width = 5, .precision = 3}, [&](auto f) { return f.WriteText(not_terminated); }),
      "<  abc");
  EXPECT_EQ(Narrow({.width = 2}, [](auto f) { return f.WriteText(nullptr); }), "<  ");
  EXPECT_EQ(Narrow({.precision = 1}, [](auto f) { return f.WriteText("abc", 3); }), "<a");
}

TEST(FormatTest, ConvertsTextUpToTheFirstBadCharacter) {
  EXPECT_EQ(Narrow({.width = 5}, [](auto f) { return f.WriteWide(u"\u00FCz"); }), "<  \xC3\xBCz");
  EXPECT_EQ(Narrow({.precision = 2}, [](auto f) { return f.WriteWide(u"a\U0001F600"); }), "<a");
  wstring_t wide;
  WideStringFormatter formatter(wide);
  EXPECT_EQ(formatter.WriteText("gr\xC3\xBCn\xFFxyz"), 4u);
  EXPECT_EQ(wide, u"gr\u00FCn");
}

}  // namespace
}  // namespace oxu
