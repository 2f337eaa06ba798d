#include <gtest/gtest.h>

#include <oxu/runtime/seek.h>
#include <oxu/runtime/text/hex_text.h>
#include <oxu/runtime/text/parse_decimal.h>
#include <oxu/runtime/value/crc32.h>

#include <cstdint>
#include <limits>
#include <string>

namespace oxu {
namespace {

TEST(ParseDecimalTest, TakesNothingButDigitsThatFit) {
  const auto parse16 = text::ParseDecimal<std::uint16_t>;
  EXPECT_EQ(parse16("65535").value, 65535);
  EXPECT_EQ(parse16("007").value, 7);
  EXPECT_EQ(text::ParseDecimal<std::uint32_t>("4294967295").value, 4294967295);
  EXPECT_EQ(text::ParseDecimal<std::uint32_t>("4294967296").result, eNumericOverflow);
  for (const char* text : {"65536", "65540", "99999", "184467440737095516160"}) {
    EXPECT_EQ(parse16(text).result, eNumericOverflow) << text;
  }
  for (const char* text : {"", "+1", "-1", "1 2", " 1", "0x1", "1\xC2\xB2"}) {
    EXPECT_FALSE(parse16(text)) << text;
    EXPECT_EQ(parse16(text).result, eSyntaxError) << text;
  }
}

static_assert(Crc32Of("123456789") == 0xCBF43926);
static_assert(Crc32Of("os.result") == 0x7A26EED9);

TEST(Crc32Test, TakesDataInPieces) {
  const std::string data = "A text that is longer than one step, and not by whole steps";
  for (std::size_t cut = 0; cut <= data.size(); ++cut) {
    const char* const middle = data.data() + cut;
    const std::uint32_t head = Crc32Update(0xFFFFFFFF, data.data(), middle);
    EXPECT_EQ(~Crc32Update(head, middle, data.data() + data.size()), Crc32Of(data));
  }
}

constexpr std::uint64_t kLast = std::numeric_limits<std::uint64_t>::max();
constexpr std::int64_t kSmallest = std::numeric_limits<std::int64_t>::min();
static_assert(OffsetOverflows(0, -1) && OffsetOverflows(kLast, 1) && !OffsetOverflows(5, -5));
static_assert(!OffsetOverflows(std::uint64_t{1} << 63, kSmallest));
static_assert(OffsetOverflows((std::uint64_t{1} << 63) - 1, kSmallest));

TEST(BytesToHexTest, WritesTwoDigitsForEachByte) {
  EXPECT_EQ(text::BytesToHex("\x00\xAB\x5f", 3), "00ab5f");
  EXPECT_EQ(text::BytesToHex(nullptr, 0), "");
}

}  // namespace
}  // namespace oxu
