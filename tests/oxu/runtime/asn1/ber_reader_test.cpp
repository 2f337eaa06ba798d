/*
 * Feeds handwritten BER bytes to the reader and compares result codes, positions and decoded
 * values. The table tests turn hex or text into bytes, call Next to take in a header and then
 * Decode to turn the content into a variant, which Describe prints so that type and value are
 * checked in one string. Decode, Enter and NextSibling depend on a current item, so the tests also
 * call them without one. Nested items are walked with one reader for each level.
 */
#include "oxu/runtime/asn1/ber_reader.h"

#include <gtest/gtest.h>

#include <oxu/runtime/text/text_convert.h>
#include <algorithm>
#include <sstream>
#include <string>
#include <vector>

#include "oxu/runtime/asn1/der_value.h"
#include "oxu/runtime/time/calendar.h"
#include "oxu/runtime/time/local_time.h"

namespace oxu {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Splits at white space, so "04 81" gives the two bytes 0x04 and 0x81 and an empty text gives
// none. std::stoul throws on a piece that does not start with a hex digit.
Bytes FromHex(std::string_view hex) {
  Bytes bytes;
  std::istringstream stream{std::string(hex)};
  for (std::string byte; stream >> byte;) {
    bytes.push_back(static_cast<std::uint8_t>(std::stoul(byte, nullptr, 16)));
  }
  return bytes;
}

// The size goes into a single byte, so content must stay below 128 bytes; from 0x80 on BER reads
// that byte as the start of a longer length or as an indefinite one.
Bytes Item(std::uint8_t tag, std::string_view content) {
  Bytes item(2 + content.size());
  item[0] = tag;
  item[1] = static_cast<std::uint8_t>(content.size());
  std::copy(content.begin(), content.end(), item.begin() + 2);
  return item;
}

// Marks each type in its own way, so the integer 5 and the string "5" differ. A variant that holds
// no value ends in the last branch and prints as "tag 0".
std::string Describe(const variant_t& variant) {
  std::ostringstream out;
  variant.Visit([&]<class T>(const T& value) {
    if constexpr (std::is_same_v<T, bool>) {
      out << (value ? "true" : "false");
    } else if constexpr (std::is_same_v<T, std::int64_t>) {
      out << value;
    } else if constexpr (std::is_same_v<T, string_t>) {
      out << '"' << value.c_str() << '"';
    } else if constexpr (std::is_same_v<T, wstring_t>) {
      out << "u\"" << text::ToUtf8(value).c_str() << '"';
    } else if constexpr (std::is_same_v<T, vector_t<std::uint8_t>>) {
      out << "bytes";
      // The loop variable is unsigned because a std::uint8_t would be printed as a character.
      // Digits are not padded, so 0x0F comes out as "f".
      for (const unsigned byte : value) out << ' ' << std::hex << byte;
    } else if constexpr (std::is_same_v<T, std::nullptr_t>) {
      out << "null";
    } else {
      out << "tag " << variant.tag();
    }
  });
  return out.str();
}

// Integers that exceed 64 bits come back as raw bytes. In a bit string the first content byte
// counts the unused bits, and the first bit sent becomes the lowest of its byte: 0x12 is 00010010
// and turns into 01001000, or 0x48, while 0xFF with four unused bits leaves 0x0F.
TEST(BerReaderTest, DecodesValues) {
  // The first number of an object identifier packs two: 0x2A is 42, or 1 * 40 + 2, giving "1.2".
  // From 80 on the first part stays 2, so 88 37 is 8 * 128 + 55 = 1079 and gives 2.999. A part of
  // 2^28, which takes five groups of seven bits, is refused.
  const struct {
    const char* item;
    const char* value;
    // Rows without a code expect success. Pieces of a constructed octet string are joined, with
    // definite or indefinite length, but a piece that is itself constructed is refused.
    result_t result = sOk;
  } kItems[] = {
      {"01 01 00", "false"},
      {"01 01 02", "true"},
      {"01 02 00 00", "", eInvalidSize},
      {"02 01 FF", "-1"},
      {"02 02 00 FF", "255"},
      {"02 08 80 00 00 00 00 00 00 00", "-9223372036854775808"},
      {"02 09 00 FF FF FF FF FF FF FF FF", "bytes 0 ff ff ff ff ff ff ff ff"},
      {"02 00", "", eInvalidSize},
      {"0A 01 05", "5"},
      {"03 02 07 80", "bytes 1"},
      {"03 03 04 12 FF", "bytes 48 f"},
      {"03 01 00", "bytes"},
      {"03 02 08 FF", "", eInvalidSize},
      {"23 04 03 02 00 FF", "", eNotSupported},
      {"04 02 01 02", "bytes 1 2"},
      {"04 00", "bytes"},
      {"24 80 04 01 AA 04 02 BB CC 00 00", "bytes aa bb cc"},
      {"24 07 04 01 AA 04 02 BB CC", "bytes aa bb cc"},
      {"24 80 24 03 04 01 AA 00 00", "", eNotSupported},
      {"24 03 04 05 AA", "", eInvalidSize},
      {"05 00", "null"},
      {"05 01 00", "", eInvalidSize},
      {"06 06 2A 86 48 86 F7 0D", "\"1.2.840.113549\""},
      {"06 01 27", "\"0.39\""},
      {"06 01 28", "\"1.0\""},
      {"06 02 88 37", "\"2.999\""},
      {"06 03 2A 03 86", "\"1.2.3\""},  // the last number is cut off
      {"06 00", "\"\""},
      {"06 06 2A 81 80 80 80 00", "", eNotSupported},
      {"0C 03 41 C3 BC", "u\"A\xC3\xBC\""},
      {"0C 02 C0 AF", "", eInvalidArgument},
      {"2C 02 0C 00", "", eNotImplemented},
      {"13 02 41 42", "\"AB\""},
      {"1B 00", "\"\""},
      {"33 02 13 00", "", eNotImplemented},
      {"1E 04 00 41 20 AC", "u\"A\xE2\x82\xAC\""},
      {"1E 03 00 41 20", "", eInvalidSize},
      {"09 01 00", "", eNotSupported},  // REAL
      {"80 01 00", "", eNotSupported},  // of a context
  };
  for (const auto& item : kItems) {
    const Bytes bytes = FromHex(item.item);
    BerReader reader(bytes);
    // Next has to succeed even in rows that fail later, because it judges the header and leaves
    // the content to Decode.
    ASSERT_EQ(reader.Next(), sOk) << item.item;
    variant_t value;
    EXPECT_EQ(reader.Decode(value), item.result) << item.item;
    // A failed Decode must leave the variant empty, without a half-read value.
    EXPECT_EQ(Describe(value), item.result == sOk ? item.value : "tag 0") << item.item;
  }
}

// A header that breaks off gives eBufferTooSmall, while a whole header that promises more than is
// left gives eInvalidSize, such as a length of 2 before the single byte AA. For an indefinite
// length Next already looks for the closing 00 00, so a fault in a nested item shows up here as
// eUnexpected. In "24 80 24 80 00 00" the one end mark closes just the inner item.
TEST(BerReaderTest, RefusesBadHeaders) {
  const struct {
    const char* item;
    result_t result;
  } kItems[] = {
      {"", eNotFound},
      {"04", eBufferTooSmall},
      {"1F 81", eBufferTooSmall},
      {"04 81", eBufferTooSmall},
      {"04 82 01", eBufferTooSmall},
      {"04 85 00 00 00 00 01 AA", eNotSupported},
      {"04 84 00 00 00 02 AA", eInvalidSize},
      {"04 84 FF FF FF FF AA", eInvalidSize},
      {"04 01", eInvalidSize},
      {"24 80", eUnexpected},
      {"24 80 00", eUnexpected},
      {"24 80 04 01 AA 00", eUnexpected},
      {"24 80 04 05 AA 00 00", eUnexpected},
      {"24 80 24 80 00 00", eUnexpected},
      {"24 80 04 85 00 00 00 00 01 AA 00 00", eUnexpected},
  };
  for (const auto& item : kItems) {
    const Bytes bytes = FromHex(item.item);
    BerReader reader(bytes);
    EXPECT_EQ(reader.Next(), item.result) << item.item;
    variant_t value;
    // After a failed Next there is no current item to decode.
    EXPECT_EQ(reader.Decode(value), eInvalidState);
  }
}

// When the low five bits of the first byte are all set, the number follows in groups of seven
// bits, the high bit telling that another comes. FF FF FF 7F is four full groups, or 28 set bits.
TEST(BerReaderTest, ReadsLargeTagNumbers) {
  const struct {
    const char* tag;
    std::uint32_t number;
  } kTags[] = {{"5F 1F 00", 31}, {"5F FF FF FF 7F 00", 0x0FFFFFFF}, {"5F 81 80 80 80 00 00", 0}};
  for (const auto& tag : kTags) {
    const Bytes bytes = FromHex(tag.tag);
    BerReader reader(bytes);
    ASSERT_EQ(reader.Next(), sOk) << tag.tag;
    EXPECT_EQ(reader.tag_class(), kBerApplication);
    EXPECT_EQ(reader.tag_number(), tag.number);
    EXPECT_EQ(reader.NextSibling(), eNotFound);
  }
}

TEST(BerReaderTest, WalksNestedItems) {
  // SEQUENCE { SEQUENCE (indefinite) { INTEGER 1, [31] { } }, INTEGER 2 }, NULL
  const Bytes bytes = FromHex("30 0D 30 80 02 01 01 BF 1F 00 00 00 02 01 02 05 00");
  BerReader outer(bytes);
  BerReader middle, inner;
  // Before the first Next a reader with data is not ready, while one that was never given data is
  // in an invalid state.
  EXPECT_EQ(outer.NextSibling(), eNotReady);
  EXPECT_EQ(outer.Enter(middle), eInvalidState);
  EXPECT_EQ(middle.NextSibling(), eInvalidState);

  ASSERT_EQ(outer.Next(), sOk);
  EXPECT_TRUE(outer.constructed());
  // Enter puts the other reader straight on the first child, so no Next is needed before middle is
  // used.
  ASSERT_EQ(outer.Enter(middle), sOk);
  ASSERT_EQ(middle.Enter(inner), sOk);
  EXPECT_EQ(inner.tag_number(), 2u);
  ASSERT_EQ(inner.NextSibling(), sOk);
  EXPECT_EQ(inner.tag_number(), 31u);
  // A reader may be its own target. Entering an empty item succeeds but leaves no current item, so
  // the following call gives eInvalidState and not eNotFound.
  EXPECT_EQ(inner.Enter(inner), sOk);  // nothing in it
  EXPECT_EQ(inner.NextSibling(), eInvalidState);

  variant_t value;
  // The walk of inner did not move middle, which still stands on the indefinite sequence and now
  // steps over it, end mark included.
  ASSERT_EQ(middle.NextSibling(), sOk);
  ASSERT_EQ(middle.Decode(value), sOk);
  EXPECT_EQ(Describe(value), "2");
  EXPECT_EQ(middle.NextSibling(), eNotFound);

  ASSERT_EQ(outer.NextSibling(), sOk);
  EXPECT_EQ(outer.tag_number(), 5u);
}

// Two-digit years up to 49 belong to 2000 and those from 50 to 1900. An offset is taken away to
// reach UTC, so midnight at -0130 is 01:30 and noon at +0130 is 10:30. Fractions are cut to
// milliseconds, not rounded: .0129999 gives 012.
TEST(BerReaderTest, DecodesTimes) {
  constexpr std::uint8_t kUtc = 23, kGeneralized = 24;
  // Seconds may be missing in the UTC form but not in the generalized one. Text that ends too
  // early gives eBufferTooSmall, and a wrong character or a field out of range gives
  // eInvalidArgument. So does 1601-01-01 at +0001, which falls one minute before 1601 in UTC.
  const struct {
    std::uint8_t tag;
    const char* text;
    const char* time;
    result_t result = sOk;
  } kTimes[] = {
      {kUtc, "491231235959Z", "2049-12-31T23:59:59.000Z"},
      {kUtc, "500101000000Z", "1950-01-01T00:00:00.000Z"},
      {kUtc, "5001010000Z", "1950-01-01T00:00:00.000Z"},
      {kUtc, "5001010000-0130", "1950-01-01T01:30:00.000Z"},
      {kGeneralized, "20240229120000.5Z", "2024-02-29T12:00:00.500Z"},
      {kGeneralized, "20240229120000.0129999+0130", "2024-02-29T10:30:00.012Z"},
      {kGeneralized, "20240229120000.Z", "2024-02-29T12:00:00.000Z"},
      {kGeneralized, "20230229120000Z", "", eInvalidArgument},
      {kGeneralized, "20240132120000Z", "", eInvalidArgument},
      {kGeneralized, "20240101250000Z", "", eInvalidArgument},
      {kGeneralized, "20240001000000Z", "", eInvalidArgument},
      {kGeneralized, "20241301000000Z", "", eInvalidArgument},
      {kGeneralized, "20240132120000", "", eInvalidArgument},
      {kGeneralized, "16010101000000+0001", "", eInvalidArgument},
      {kGeneralized, "2024010112000xZ", "", eInvalidArgument},
      {kGeneralized, "20240101120000.5x", "", eInvalidArgument},
      {kGeneralized, "202401011200", "", eBufferTooSmall},
      {kGeneralized, "2024010112000", "", eBufferTooSmall},
      {kGeneralized, "20240101120000+01", "", eBufferTooSmall},
      {kGeneralized, "", "", eBufferTooSmall},
  };
  for (const auto& time : kTimes) {
    const Bytes bytes = Item(time.tag, time.text);
    BerReader reader(bytes);
    ASSERT_EQ(reader.Next(), sOk);
    variant_t value;
    ASSERT_EQ(reader.Decode(value), time.result) << time.text;
    if (time.result != sOk) continue;
    std::ostringstream text;
    text << *value.get_if<datetime_t>();
    EXPECT_EQ(text.str(), time.time) << time.text;
  }
}

TEST(BerReaderTest, TakesTimesWithoutAZoneForLocalOnes) {
  // Months count from zero in this call, so 6 is the July of the texts below.
  const datetime_t local = datetime::FromLocalCalendarFields(2024, 6, 15, 12, 30, 45, 0, 0);
  for (const char* text : {"20240715123045", "20240715123045?", "20240715123045.0"}) {
    const Bytes bytes = Item(24, text);
    BerReader reader(bytes);
    ASSERT_EQ(reader.Next(), sOk);
    variant_t value;
    ASSERT_EQ(reader.Decode(value), sOk) << text;
    EXPECT_EQ(*value.get_if<datetime_t>(), local) << text;
  }
}

TEST(BerReaderTest, ReadsASingleElement) {
  variant_t value;
  Bytes time = Item(23, "700101000000Z");
  ASSERT_EQ(asn1::ReadDerValue(time, value), sOk);
  EXPECT_EQ(*value.get_if<datetime_t>(), datetime::FromUnixTime(0));
  // The header still promises 13 bytes and only 12 are left.
  time.pop_back();
  EXPECT_EQ(asn1::ReadDerValue(time, value), eInvalidSize);
  EXPECT_EQ(asn1::ReadDerValue({}, value), eNotFound);
  // This text is shorter than a full time as well, but its first letter is refused before the
  // missing length matters.
  EXPECT_EQ(asn1::ReadDerValue(Item(24, "tomorrow"), value), eInvalidArgument);
}

}  // namespace
}  // namespace oxu
