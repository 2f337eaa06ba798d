/*
 * Checks the Punycode coder and the conversion of host names that rests on it. The coder is run in
 * both directions with limits on the output, then with input it has to refuse. Host names are
 * converted label by label, and a failure is shown as "?" so that it can be compared like a name.
 */
#include "network_services/idna/host_name.h"

#include <gtest/gtest.h>

#include "network_services/idna/punycode.h"

namespace network_services {
namespace {

using namespace oxu;

TEST(PunycodeTest, ConvertsTheSamplesOfItsStandardBothWays) {
  const std::pair<std::u32string_view, std::string_view> cases[] = {
      {U"他们为什么不说中文", "ihqwcrb4cv8a8dqg056pqjye"},
      {U"Pročprostěnemluvíčesky", "Proprostnemluvesky-uyb24dma41a"},
      {U"3年B組金八先生", "3B-ww4c5e180e575a65lsy2b"},
      {U"安室奈美恵-with-SUPER-MONKEYS", "-with-SUPER-MONKEYS-pc58ag80a8qai00g7n9n"},
      {U"-> $1.00 <-", "-> $1.00 <--"}};
  for (const auto& [unicode, ascii] : cases) {
    std::string encoded;
    std::u32string decoded;
    // The limit is inclusive and leaves no room for a terminator: one unit less than the result
    // gives kBigOutput, the exact length succeeds. Decoding counts code points, not bytes.
    EXPECT_EQ(PunycodeEncode(unicode, ascii.size() - 1, &encoded), PunycodeStatus::kBigOutput);
    EXPECT_EQ(PunycodeEncode(unicode, ascii.size(), &encoded), PunycodeStatus::kSuccess);
    EXPECT_EQ(encoded, ascii);
    EXPECT_EQ(PunycodeDecode(ascii, unicode.size() - 1, &decoded), PunycodeStatus::kBigOutput);
    EXPECT_EQ(PunycodeDecode(ascii, unicode.size(), &decoded), PunycodeStatus::kSuccess);
    EXPECT_TRUE(decoded == unicode) << ascii;
  }
}

TEST(PunycodeTest, RefusesWhatIsNoneOrOverflows) {
  std::u32string decoded;
  for (const char* bad : {"x", "a-!", "\xFC-a", "-a"}) {
    EXPECT_EQ(PunycodeDecode(bad, 99, &decoded), PunycodeStatus::kBadInput) << bad;
  }
  EXPECT_EQ(PunycodeDecode("999999999999a", 99, &decoded), PunycodeStatus::kOverflow);
  std::string encoded;
  // The encoder multiplies the distance to the next code point by the length so far plus one:
  // (0x10FFFF - 0x80) * 5001 is about 5.57 billion, beyond 32 bits.
  EXPECT_EQ(PunycodeEncode(std::u32string(5000, U'a') + U'\U0010FFFF', 9999, &encoded),
            PunycodeStatus::kOverflow);
}

TEST(HostNameTest, ConvertsLabelByLabel) {
  std::u16string out;
  // Both helpers write to the same out but return a copy, so a later call can't change an earlier
  // result.
  const auto ascii = [&](std::u16string_view host) {
    return Failed(HostToAscii(host, &out)) ? u"?" : out;
  };
  const auto unicode = [&](std::u16string_view host) {
    return Failed(HostToUnicode(host, &out)) ? u"?" : out;
  };
  EXPECT_EQ(ascii(u"例え。テスト．a｡"), u"xn--r8jz45g.xn--zckzah.a.");
  EXPECT_EQ(ascii(u"A..b"), u"A..b");
  EXPECT_EQ(ascii(u"💩.test"), u"xn--ls8h.test");
  // The prefix is found in capitals too, and the plain letters of a label keep their case. A
  // prefix with nothing after it stays as typed.
  EXPECT_EQ(unicode(u"xn--ls8h.XN--BCHER-KVA.xn--"), u"💩.BüCHER.xn--");
  for (const char16_t* bad :
       {u"", u"xn--x", u"xn--\u012F-", u"xn--99999a", u"xn--bank-.test", u"xn--ab-r13a"}) {
    EXPECT_EQ(unicode(bad), u"?");
  }
  // 256 units is the longest host taken; the 257th gives eOutOfSpace.
  EXPECT_EQ(HostToAscii(std::u16string(256, u'a'), &out), sOk);
  EXPECT_EQ(HostToAscii(std::u16string(257, u'a'), &out), eOutOfSpace);
  EXPECT_EQ(HostToAscii(std::u16string(256, u'ü'), &out), eUnspecified);
}

}  // namespace
}  // namespace network_services
