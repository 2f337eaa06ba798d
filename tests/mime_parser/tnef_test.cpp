/*
 * Builds TNEF streams and compressed RTF by hand and checks that the mail parser reads, refuses
 * and rewrites them. Attribute frames data with a length and a checksum, MapiValue writes one
 * property with its padding, and RtfBody, InAttribute and InMapiBlock join these into a message
 * body and two forms of attachment. The tests put such pieces behind kTnefHeader, wrap them in a
 * mail, build a tree of parts and compare texts and properties. The same functions also give the
 * bytes expected after a rewrite.
 */
#include <numeric>
#include <random>

#include <gmock/gmock.h>

#include <oxu/runtime/text/base64.h>
#include <oxu/runtime/value/byte_order.h>

#include "mime_parser/tnef/rtf_compressor.h"
#include "support/mail/mail.h"

namespace mime {
namespace {

using oxu::ToLittleEndian;
using namespace std::string_literals;
using testing::ElementsAre;

// The example of MS-OXRTFCP.
const std::string kRtf = "{\\rtf1\\ansi\\ansicpg1252\\pard hello world}\r\n";
// The first number, 0x2d = 45, counts the bytes after itself, 49 - 4, and the second, 0x2b = 43,
// is the length of kRtf. The s suffix keeps the zero bytes, at which a plain literal would end.
const std::string kCompressedRtf =
    "\x2d\0\0\0\x2b\0\0\0LZFu\xf1\xc5\xc7\xa7\x03\0\x0a\0rcpg125B2\x0a\xf3 hel\x09\0 bw\x05\xb0ld}"
    "\x0a\x80\x0f\xa0"s;

TEST(CompressedRtf, MatchesThePublishedStream) {
  ASSERT_EQ(CheckRtfHeader(kCompressedRtf), oxu::sOk);
  EXPECT_EQ(DecompressRtf(kCompressedRtf), kRtf);
  EXPECT_EQ(EncodeRtf(kRtf, true, 0), kCompressedRtf);
  // The last argument pads the stream to a multiple of itself: with 4, the 49 bytes become 52.
  EXPECT_EQ(EncodeRtf(kRtf, true, 4).size(), 52u);
}

// The dictionary of this format holds 4096 bytes, so 30,000 wrap it several times. Five a's to one
// b give many matches, and the fixed seed gives the same text on each run.
TEST(CompressedRtf, SurvivesAFullDictionary) {
  std::mt19937 random(1);
  std::string text(30'000, '\0');
  for (char& byte : text) byte = "aaaaab"[random() % 6];
  EXPECT_TRUE(DecompressRtf(EncodeRtf(text, true, 4)) == text);
}

TEST(CompressedRtf, RefusesDamage) {
  const std::string header = kCompressedRtf.substr(0, 16);
  EXPECT_EQ(CheckRtfHeader(header.substr(1)), oxu::eBufferTooSmall);
  EXPECT_EQ(CheckRtfHeader(kCompressedRtf + "x"), oxu::eInvalidSize);
  EXPECT_EQ(CheckRtfHeader(std::string(kCompressedRtf).replace(8, 1, "?")), oxu::eInvalidType);
  // DecompressRtf does not compare the sizes in the header, which is left to CheckRtfHeader. A
  // control byte of 0 promises eight literals, but two follow. The set bit in \1 announces a
  // reference, and 0xFF00 means offset 0xFF0 = 4080, where nothing has been written yet. The last
  // stream decodes, but the checksum takes in the extra byte.
  const std::pair<std::string, std::string> cases[] = {
      {header + "\0ab"s, "no more data"},
      {header + "\1\xff\0"s, "read offset is out of range"},
      {kCompressedRtf + "x", "wrong CRC"},
  };
  for (const auto& each : cases) {
    EXPECT_THAT([&] { DecompressRtf(each.first); },
                testing::ThrowsMessage<oxu::exception>(testing::HasSubstr(each.second)));
  }
}

// The checksum is the sum of the data bytes, cut to 16 bits. They are read as unsigned, since a
// signed \xE0 would add -32 instead of 224.
std::string Attribute(int level, std::uint32_t id, const std::string& data) {
  const auto* const bytes = reinterpret_cast<const unsigned char*>(data.data());
  return ToLittleEndian(level, 1) + ToLittleEndian(id) + ToLittleEndian(data.size()) + data +
         ToLittleEndian(std::accumulate(bytes, bytes + data.size(), 0u), 2);
}

// The stored size leaves out the padding. Negating the unsigned size and taking the remainder by 4
// gives the bytes missing: a size of 5 gives 3, a size of 4 gives 0.
std::string MapiValue(std::uint32_t tag, const std::string& bytes) {
  return ToLittleEndian(tag) + ToLittleEndian(1) + ToLittleEndian(bytes.size()) + bytes +
         std::string(-bytes.size() % 4, '\0');
}

// These are 40 bytes, with the code page 1251 at offset 30. A later test overwrites that offset,
// so a change of length here has to be followed there.
const std::string kTnefHeader = ToLittleEndian(0x223E9F78) + "ky" +
                                Attribute(1, 0x00089006, ToLittleEndian(0x10000)) +
                                Attribute(1, 0x00069007, ToLittleEndian(1251, 8));
// Begins a new attachment, to which the level 2 attributes after it belong.
const std::string kRendering = Attribute(2, 0x00069002, std::string(14, '\0'));

std::string RtfBody(const std::string& stream) {
  return Attribute(1, 0x00069003, ToLittleEndian(1) + MapiValue(0x10090102, stream));
}

std::string InAttribute(const std::string& data) {
  return kRendering + Attribute(2, 0x00018010, "\xE0.txt\0"s) + Attribute(2, 0x0006800F, data);
}

// An object between a named property, and two names.
std::string InMapiBlock(const std::string& data) {
  // The name takes 2 bytes but is filled up to 4, and two values of 4 bytes follow. A reader that
  // gets either wrong loses its place before the object.
  const std::string named = ToLittleEndian(0x80001003) + std::string(16, 'g') + ToLittleEndian(1) +
                            ToLittleEndian(2) + "n\0\0\0"s + ToLittleEndian(2) + "11112222";
  // The count of 4 covers the named property and the three values after it, and must change with
  // them. The 16 bytes before the data are not part of the content.
  return kRendering + Attribute(2, 0x00018010, "title") +
         Attribute(2, 0x00069005,
                   ToLittleEndian(4) + named + MapiValue(0x3701000D, std::string(16, 'i') + data) +
                       MapiValue(0x3707001F, "L\0\0\0"s) + MapiValue(0x3704001E, "short"));
}

TEST(Tnef, PresentsAttachments) {
  const MailServices services;
  // The lone kRendering at the end is an attachment without data or name, and still has to appear
  // as a fourth, empty part.
  const Part root =
      services.Build(Source(TnefMail(kTnefHeader + RtfBody(kCompressedRtf) + InAttribute("one") +
                                     InMapiBlock("two") + kRendering)));
  const Part tnef = PartsOf(root).at(0);
  EXPECT_EQ(Get(tnef, kPropertyName), "winmail.dat");
  EXPECT_EQ(Get(tnef, kPropertyObjectType), "1");
  ASSERT_THAT(TextsOf(tnef), ElementsAre(kRtf, "one", "two", ""));

  const std::vector<Part> parts = PartsOf(tnef);
  // 0xE0 is the Cyrillic letter in code page 1251, so this name proves that the code page in the
  // header was applied.
  EXPECT_EQ(Get(parts[1], kPropertyFileName), "а.txt");
  // The long name wins over "short".
  EXPECT_EQ(Get(parts[2], kPropertyFileName), "L");
  EXPECT_EQ(Get(parts[2], kPropertyDisplayName), "title");
  EXPECT_EQ(Set(parts[2], kPropertyFileName, u"x"), oxu::eNotImplemented);
  EXPECT_EQ(parts[3]->SetSize(1), oxu::eNotSupported);
  EXPECT_FALSE(services.tracer->Contains("failed to read"));
}

// A peer of a connection can pass one.
TEST(Properties, OfEveryKindOfObjectRefuseANullValue) {
  const MailServices services;
  const Part root = services.Build(Source(TnefMail(kTnefHeader + InAttribute("one"))));
  const Part tnef = PartsOf(root).at(0);
  const Part outer = services.Build(Source("Content-Type: message/rfc822\r\n\r\nTo: a\r\n\r\nb"));
  const Part plain = services.Build(Source("Content-Type: text/plain\r\n\r\nb"));
  for (const Part& part :
       {root, tnef, PartsOf(tnef).at(0), PartsOf(outer).at(0), PartsOf(plain).at(0)}) {
    oxu::ObjectPtr<oxu::IIOProperties> properties;
    ASSERT_EQ(oxu::QueryInterface(part.get(), properties), oxu::sOk);
    EXPECT_EQ(properties->GetProperty(kPropertyKind, nullptr), oxu::eInvalidArgument);
    // Which error comes back is left open here, as long as the call fails.
    EXPECT_TRUE(oxu::Failed(properties->SetProperty(kPropertyContentType, nullptr)));
  }
}

TEST(Tnef, IsRewrittenInsideItsEncodingAgainAndAgain) {
  const auto mail = [](const std::string& stream) {
    std::string text =
        "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n"
        "Content-Type: application/ms-tnef\r\nContent-Transfer-Encoding: base64\r\n\r\n";
    oxu::text::Base64Encode(stream.data(), stream.size(), text);
    return Source(text + "\r\n--b--");
  };
  const MailServices services;
  const Part source = mail(kTnefHeader + RtfBody(kCompressedRtf) + InAttribute("one") +
                           InMapiBlock("two") + InAttribute("three"));
  const Part root = services.Build(source);
  const std::vector<Part> parts = PartsOf(PartsOf(root).at(0));
  // Parsing the source anew shows that the flush has reached its bytes, and not just the objects
  // in memory.
  const auto flushed = [&] {
    EXPECT_EQ(root->Flush(), oxu::sOk);
    return TextOf(PartsOf(services.Build(source)).at(0));
  };

  // The vector keeps its own pointers, so the later indices still name the same parts after a
  // deletion.
  Delete(parts[1]);
  Overwrite(parts[2], "two and more");
  EXPECT_EQ(flushed(), kTnefHeader + RtfBody(kCompressedRtf) + InMapiBlock("two and more") +
                           InAttribute("three"));
  EXPECT_EQ(TextOf(parts[0]), kRtf);

  // The second round uses the same objects, though the first flush has moved the data behind the
  // deleted attachment. One text shrinks and another grows, so lengths, padding and checksums must
  // all be written again.
  Overwrite(parts[0], "{}");
  Overwrite(parts[2], "2");
  Overwrite(parts[3], "three and more");
  const std::string body = RtfBody(EncodeRtf("{}", true, 4));
  EXPECT_EQ(flushed(), kTnefHeader + body + InMapiBlock("2") + InAttribute("three and more"));

  Delete(parts[2]);
  EXPECT_EQ(flushed(), kTnefHeader + body + InAttribute("three and more"));
}

TEST(Tnef, WhatOnlyCallsItselfSoIsAPartLikeAnyOther) {
  const MailServices services;
  // The second text is as long as kTnefHeader but lacks its signature. The third has data before
  // any attachment began. The last turns the code page 1251 into 1, while the checksum still holds
  // 0xE3 + 0x04 = 231.
  const std::string cases[] = {
      "A virus was found and removed.",
      std::string(40, 'x'),
      kTnefHeader + Attribute(2, 0x0006800F, "no attachment began"),
      std::string(kTnefHeader).replace(30, 2, "\1\0"s) + InAttribute(""),
  };
  for (const std::string& text : cases) {
    const Part root = services.Build(Source(TnefMail(text)));
    EXPECT_THAT(TextsOf(root), ElementsAre(text));
    EXPECT_EQ(Get(PartsOf(root).at(0), kPropertyObjectType), "3");
  }
}

TEST(Tnef, BelievesNoLength) {
  const MailServices services;
  // Adding 16 to this number wraps to 0 in 32 bits, so a bounds check that adds before it compares
  // would let it pass.
  const std::string huge = ToLittleEndian(0xFFFFFFF0);
  // The broken properties cost the attachment its name but not its data, and data that claims too
  // much ends where the stream ends.
  const std::string stream =
      kTnefHeader + RtfBody(EncodeRtf("plain", false, 0)) + kRendering +
      Attribute(2, 0x00069005, huge + ToLittleEndian(0x3707001F) + huge + huge) + "\2" +
      ToLittleEndian(0x0006800F) + huge + "cut";
  EXPECT_THAT(TextsOf(PartsOf(services.Build(Source(TnefMail(stream)))).at(0)),
              ElementsAre("plain", "cut"));
  EXPECT_TRUE(services.tracer->Contains("TNEF parser: failed to read attachment properties"));
}

}  // namespace
}  // namespace mime
