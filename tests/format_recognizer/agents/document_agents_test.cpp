#include "format_recognizer/documents/document_agents.h"

#include <cstring>

#include <gtest/gtest.h>

#include "agent_cases.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kEndOfChain = 0xFFFFFFFE;

// clang-format off
TEST(CatalogAgent, Answers) {
  const auto catalogue = [](const std::string& length) {
    return "\x30" + length + "\6\x09\x2A\x86\x48\x86\xF7\x0D\1\7\2\xA0" + length + "\x30" + length +
           "\2\1\1\x31\2..\x30" + length + "\6\x09\x2B\6\1\4\1\x82\x37\x0A\1";
  };
  const std::string der = catalogue("\x82\x10\x10");
  ExpectAnswers(CatalogAgent, {
      {"definite lengths", der, kWhole, sOk, {{CryptoCat, 100}}},
      {"indefinite, end not seen", catalogue("\x80"), kPartial, sOk, {{CryptoCat, 100}}},
      {"other content", Patched(der, {{der.size() - 1, "\2"}}), kPartial, eNotMatched},
      {"content to come", der.substr(0, 38), kPartial, eBufferTooSmall},
      {"cut", der.substr(0, 38), kWhole, eNotMatched},
      {"length of five bytes", catalogue("\x85....."), kWhole, oxu::eNotSupported},
      {"nested without end", Repeated("\x30\x80", 500000), kPartial, eNotMatched}});
}

std::string Header(int shift, std::uint32_t directory) {
  return Patched(Zeros(512), {{0, "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1"}, {26, "\3"}, {30, Le(shift, 2)}, {32, "\6"},
                              {48, Le(directory, 4)}, {56, Le(4096, 4)}, {60, "\3"}});
}

std::string Entry(const std::u16string& name, std::uint32_t sector = 0, std::uint64_t size = 0) {
  std::string stored;
  for (const char16_t unit : name) stored += Le(unit, 2);
  return Patched(Zeros(128), {{0, stored}, {64, Le(stored.size() + 2, 2)}, {66, "\2"}, {116, Le(sector, 4) + Le(size, 8)}});
}

// Sectors: the FAT, two of the directory, the mini FAT, and content, which is also the mini stream.
std::string File(const std::string& entries, const std::string& content = "") {
  const auto padded = [](std::string bytes, std::size_t size) { return bytes + Zeros(size - bytes.size()); };
  return Header(9, 1) + padded(Le(0, 4) + Le(2, 4) + Repeated(Le(kEndOfChain, 4), 3), 512) +
         padded(Entry(u"Root Entry", 4) + entries, 1024) + padded(Le(2, 4), 512) + padded(content, 512);
}

TEST(CompoundFileAgent, Answers) {
  const auto office = [](Format format) { return std::vector<Verdict>{{OfficeMSOffice, 100}, {format, 100}}; };
  const std::string filler = Repeated(Entry(u"Data"), 3);
  const std::string packed = Entry(u"\u4840\u3800");
  const std::string late = File(filler + Entry(u"Workbook"));
  const std::string slide = Zeros(28) + Le(41, 4) + "Microsoft PowerPoint Macro-Enabl" + Zeros(64) + "ed slide";
  const std::string far = Patched(late, {{48, Le(9999, 4)}});
  // The directory begins at a sector whose FAT sector only the DIFAT knows.
  const std::size_t high = 109 * 128;
  const std::string by_difat = Patched(late + Zeros(high * 512), {{48, Le(high, 4)}, {68, Le(5, 4)}, {6 * 512, Le(6, 4)}, {7 * 512, Le(2, 4)}});
  ExpectAnswers(CompoundFileAgent, {
      {"document", File(Entry(u"WordDocument", 4, 4096)), kWhole, sOk, office(MSOfficeDoc)},
      {"template", File(Entry(u"WordDocument", 4, 4096), Zeros(10) + "\1"), kWhole, sOk, office(MSOfficeDot)},
      {"small document", File(Entry(u"WordDocument", 4, 0x100000001), Zeros(10) + "\1"), kWhole, sOk, office(MSOfficeDoc)},
      {"second sector", late, kWhole, sOk, office(MSOfficeXls)},
      {"through the DIFAT", by_difat, kWhole, sOk, office(MSOfficeXls)},
      {"general only", File(Entry(u"Escher")), kWhole, sOk, {{OfficeMSOffice, 100}}, {OfficeMSOffice}},
      {"message", File(Entry(u"__substg1.0_0037001F")), kWhole, sOk, {{OfficeMsg, 100}}},
      {"encrypted", File(Entry(u"EncryptedPackage")), kWhole, sOk, {{OfficeOpenxml, 100}}},
      {"scrap", File(Entry(u"\1Ole10Native")), kWhole, sOk, {{MSOfficeScrap, 100}}},
      {"slide", File(Entry(u"\1CompObj", 0, 80) + Entry(u"Book"), slide), kWhole, sOk, {{MSOfficeSldm, 100}}},
      {"class of length 0", File(Entry(u"\1CompObj", 0, 80) + Entry(u"Book")), kWhole, sOk, office(MSOfficeXls)},
      {"installer", File(Repeated(packed, 3) + Entry(u"Book")), kWhole, sOk, {{ExecutableMsi, 100}}},
      {"installer, cut", File(Repeated(packed, 2)).substr(0, 1536), kWhole, sOk, {{ExecutableMsi, 90}}},
      {"loop", Patched(File(filler), {{520, Le(1, 4)}}), kPartial, eNotMatched},
      {"sector shift", Patched(late, {{30, "\x0F"}}), kPartial, eNotMatched},
      {"directory to come", far, kPartial, eBufferTooSmall},
      {"directory missing", far, kWhole, eNotMatched},
      {"guess", far + Zeros(1 << 20), kPartial, sOk, {{OfficeMSOffice, 45}, {ExecutableMsi, 40}}}});
}
// clang-format on

// Has zeros behind its bytes, without end.
class SparseIO : public oxu::MemoryIO {
 public:
  using MemoryIO::MemoryIO;
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    std::memset(buffer, 0, size);
    MemoryIO::Read(buffer, size, read);
    total += * read = size;
    return sOk;
  }
  result_t GetSize(std::uint64_t* size) override {
    *size = std::uint64_t{1} << 40;
    return sOk;
  }

  std::uint64_t total = 0;
};

TEST(CompoundFileAgent, ReadsNoSectorForEachByteInIt) {
  std::string chain;
  for (std::uint32_t next = 1; next <= 128; ++next) chain += Le(next, 4);
  const std::string file =
      Patched(File(Repeated(Entry(u"\1CompObj", 0, 80), 7)), {{32, Zeros(1)}, {2048, chain}});
  const auto io = oxu::MakeObject<CountingIO>(file);
  EXPECT_EQ(AskStream(CompoundFileAgent, *io).code(), eNotMatched);
  EXPECT_LT(io->bytes, 2 * file.size());
}

TEST(CompoundFileAgent, GivesUpOnADirectoryOfGigabytes) {
  constexpr std::uint32_t kFatSectors = 64;
  std::string file = Header(14, kFatSectors) + Zeros(16384 - 512);
  for (std::uint32_t sector = 0; sector < kFatSectors; ++sector) {
    file.replace(76 + 4 * sector, 4, Le(sector, 4));
  }
  for (std::uint32_t sector = 0; sector < kFatSectors * 4096; ++sector) file += Le(sector + 1, 4);

  const auto io = oxu::MakeObject<SparseIO>(file);
  EXPECT_EQ(AskStream(CompoundFileAgent, *io).code(), eNotMatched);
  EXPECT_GT(io->total, 8u << 20);
  EXPECT_LT(io->total, 32u << 20);
}

}  // namespace
}  // namespace format_recognizer
