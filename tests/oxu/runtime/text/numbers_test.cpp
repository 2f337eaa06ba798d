#include <gtest/gtest.h>

#include <oxu/runtime/seek.h>
#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/hex_text.h>
#include <oxu/runtime/text/parse_decimal.h>
#include <oxu/runtime/value/byte_order.h>
#include <oxu/runtime/value/crc32.h>

#include <cctype>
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

TEST(AsciiTest, AgreesWithTheCLocaleAndKnowsNothingBeyondIt) {
  for (int code = 0; code < 0x200; ++code) {
    SCOPED_TRACE(code);
    const auto agrees = [](auto ch, int ascii) {
      EXPECT_EQ(text::IsLetter(ch), std::isalpha(ascii) != 0);
      EXPECT_EQ(text::IsDigit(ch), std::isdigit(ascii) != 0);
      EXPECT_EQ(text::IsSpace(ch), std::isspace(ascii) != 0);
      EXPECT_EQ(text::HexDigitValue(ch),
                std::isxdigit(ascii) ? std::stoi(std::string(1, ascii), nullptr, 16) : -1);
      EXPECT_EQ(text::ToLowerAscii(ch) - ch, std::tolower(ascii) - ascii);
      EXPECT_EQ(text::ToUpperAscii(ch) - ch, std::toupper(ascii) - ascii);
    };
    agrees(static_cast<char16_t>(code), code < 0x80 ? code : 0);
    if (code < 0x100) agrees(static_cast<char>(code), code < 0x80 ? code : 0);
  }
  EXPECT_EQ(text::Trim(std::string_view("\t a b\r\n"), text::IsSpace), "a b");
  EXPECT_EQ(text::Trim(std::string_view("  "), text::IsSpace), "");
}

TEST(ByteOrderTest, ReadsAndWritesEitherOrderInAnyWidth) {
  const std::uint8_t bytes[] = {0, 0x81, 2, 3, 4, 5, 6, 7, 0xF8};
  EXPECT_EQ(LittleEndianAt<std::uint64_t>(bytes, 1), 0xF807060504030281);
  EXPECT_EQ(BigEndianAt<std::uint16_t>(bytes, 7), 0x07F8);
  EXPECT_EQ(ToLittleEndian(0x0102FE83, 3), "\x83\xFE\x02");
  EXPECT_EQ(ToBigEndian(0x0102FE83, 3), "\x02\xFE\x83");
  EXPECT_EQ(FromLittleEndian(std::string_view("\x83\xFE\x02")), 0x02FE83u);
  EXPECT_EQ(FromBigEndian(std::string_view("\x02\xFE\x83")), 0x02FE83u);
}

TEST(BytesToHexTest, WritesTwoDigitsForEachByte) {
  EXPECT_EQ(text::BytesToHex("\x00\xAB\x5f", 3), "00ab5f");
  EXPECT_EQ(text::BytesToHex(nullptr, 0), "");
}

}  // namespace
}  // namespace oxu
