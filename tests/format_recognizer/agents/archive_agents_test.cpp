#include "format_recognizer/archives/archive_agents.h"

#include <oxu/runtime/value/crc32.h>

#include <gtest/gtest.h>

#include "agent_cases.h"
#include "support/compress.h"

namespace format_recognizer {
namespace {

using oxu::Compress;
using oxu::Crc32Of;

// The name and the blanks of the checksum add up to 0541.
std::string Tar(const std::string& checksum) {
  return Patched(Zeros(512), {{0, "a"}, {148, checksum}});
}

// clang-format off
TEST(Iso9660Agent, Answers) {
  const std::string one = Patched(Zeros(35000), {{32769, "CD001"}});
  ExpectAnswers(Iso9660Agent, {
      {"two descriptors", Patched(one, {{34817, "BEA01"}}), kWhole, sOk, {{ArchiveIso, 100}}},
      {"one", one, kWhole, sOk, {{ArchiveIso, 90}}},
      {"ends before the second", one.substr(0, 33000), kWhole, sOk, {{ArchiveIso, 90}}},
      {"second to come", one.substr(0, 33000), kPartial, sPartialOk, {{ArchiveIso, 90}}},
      {"first to come", one.substr(0, 32773), kPartial, eBufferTooSmall},
      {"none", Zeros(35000), kWhole, eNotMatched}});
}

TEST(TarAgent, Answers) {
  ExpectAnswers(TarAgent, {
      {"zero and blank", Tar("000541\0 "s), kWhole, sOk, {{ArchiveTar, 100}}},
      {"leading blanks", Tar("    541\0"s), kWhole, sOk, {{ArchiveTar, 100}}},
      {"three bytes left", Tar("00541   "), kWhole, eNotMatched},
      {"wrong sum", Tar("000542\0 "s), kWhole, eNotMatched},
      {"only blanks", Tar("        "), kWhole, eNotMatched},
      {"short", Zeros(511), kPartial, eBufferTooSmall}});
}

TEST(DmgAgent, Answers) {
  const std::string image = Patched(Zeros(2000), {{1488, "koly"}, {1496, Be(512, 4)}});
  ExpectAnswers(DmgAgent, {
      {"trailer", image, kWhole, sOk, {{ArchiveDmg, 100}}},
      {"not at the end", image + "x", kWhole, eNotMatched},
      {"end not known", image, kPartial, eNotMatched}});
}

TEST(VhdAgent, Answers) {
  const std::string disk = Patched(Zeros(600), {{510, "\x55\xAA"}});
  const std::string protective = Patched(disk, {{450, "\xEE"}, {454, "\1"}});
  ExpectAnswers(VhdAgent, {
      {"footer", Patched(Zeros(1024), {{512, "conectix"}}), kStreamOnly, sOk, {{ArchiveVhd, 100}}},
      {"short footer", Patched(Zeros(1024), {{513, "conectix"}}), kStreamOnly, sOk, {{ArchiveVhd, 100}}},
      {"no footer", disk, kStreamOnly, eNotMatched},
      {"partitions", disk, kBufferOnly, sOk, {{ArchiveVhd, 20}}},
      {"two active", Patched(disk, {{462, "\x80"}, {478, "\x80"}}), kBufferOnly, eNotMatched},
      {"GPT", Patched(protective, {{512, "EFI PART"}}), kBufferOnly, sOk, {{ArchiveVhd, 50}}},
      {"GPT missing", protective, kBufferOnly, eNotMatched},
      {"GPT cut", protective.substr(0, 515), kBufferOnly, eBufferTooSmall}});
}

std::string Cabinet(const std::vector<std::string>& names, std::uint32_t size = 1000) {
  std::string cabinet = Patched(Zeros(36), {{0, "MSCF"}, {8, Le(size, 4)}, {16, Le(36, 4)},
                                            {26, Le(1, 2)}, {28, Le(names.size(), 2)}});
  for (const std::string& name : names) cabinet += Zeros(16) + name + '\0';
  cabinet.resize(1000);
  return cabinet;
}

TEST(CabAgent, Answers) {
  const std::string signature = "\x30\x82\1\1\x06\x09\x2A\x86\x48\x86\xF7\x0D\x01\x07\x02..";
  const std::string large = Cabinet({"a.accdb"}, 500000);
  ExpectAnswers(CabAgent, {
      {"plain", Cabinet({"a.txt", "b.one"}), kWhole, sOk, {{ArchiveCab, 100}}},
      {"notebook", Cabinet({"a.onetoc2"}), kWhole, sOk, {{OfficeOnepkg, 100}}},
      {"no way back", Cabinet({"a.one"}), kWhole, eNotMatched, {}, {ArchiveCab}},
      {"seventh", Cabinet({"1", "2", "3", "4", "5", "6", "a.xsf"}), kWhole, sOk, {{OfficeXsn, 100}}},
      {"eighth", Cabinet({"1", "2", "3", "4", "5", "6", "7", "a.xsf"}), kWhole, sOk, {{ArchiveCab, 100}}},
      {"signed", Cabinet({"a.accde"}) + signature, kWhole, sOk, {{DatabaseAccdc, 100}}},
      {"unsigned", Cabinet({"a.accdb"}) + Zeros(17), kWhole, sOk, {{ArchiveCab, 100}}},
      {"signature to come", large, kPartial, eBufferTooSmall},
      {"guess", large + Zeros(262144 - 1000), kPartial, sOk, {{DatabaseAccdc, 50}}},
      {"tiny", Cabinet({"a.one"}).substr(0, 100), kStreamOnly, sOk, {{ArchiveCab, 100}}}});
}

TEST(EmbeddedArchiveAgent, Answers) {
  const std::string prefix(3000, 'Z');
  const std::string header4 = "\x73\0\0\x0D\0"s + Zeros(6);
  const std::string rar4 = "Rar!\x1A\x07\0"s + Le(Crc32Of(header4), 2) + header4;
  const auto rar5 = [](const std::string& header) {
    return "Rar!\x1A\x07\x01\0"s + Le(Crc32Of(header), 4) + header;
  };
  const std::string seven = "7z\xBC\xAF\x27\x1C\0\4"s + Le(Crc32Of(Zeros(20)), 4) + Zeros(20);
  const std::string named = "\x1F\x8B\x08\x0E"s + Zeros(6) + "\2\0xyname\0"s;
  ExpectAnswers(EmbeddedArchiveAgent, {
      {"RAR 4", prefix + rar4, kWhole, sOk, {{ArchiveRar, 80}}},
      {"RAR 4, damaged", prefix + Patched(rar4, {{15, "x"}}), kWhole, eNotMatched},
      {"RAR 5", prefix + rar5("\3\1\0\0"s), kWhole, sOk, {{ArchiveRar, 80}}},
      {"RAR 5, size that wraps", rar5("\x83" + Repeated("\x80", 8) + "\2\1\0\0"s), kWhole, eNotMatched},
      {"first of two", prefix + seven + rar4, kWhole, sOk, {{Archive7z, 80}}},
      {"first wanted", prefix + seven + rar4, kWhole, sOk, {{ArchiveRar, 80}}, {ArchiveRar}},
      {"gzip with a checksum", "x" + named + Le(Crc32Of(named), 2), kWhole, sOk, {{ArchiveGzip, 80}}},
      {"short gzip", "x" + Compress("short"), kWhole, sOk, {{ArchiveGzip, 80}}},
      {"gzip of tar", "x" + Compress(Tar("000541\0 "s) + prefix), kWhole, sOk, {{ArchiveGzip, 80}}},
      {"long gzip", "x" + Compress(prefix), kWhole, eNotMatched},
      {"may come", prefix, kPartial, eBufferTooSmall},
      {"too far", Repeated(prefix, 3) + rar4, kPartial, eNotMatched}});
}

struct Entry {
  enum Style { kStored, kDeflated, kDescriptor, kLongDescriptor, kBareDescriptor, kZip64 };

  std::string name;
  std::string content = {};
  Style style = kDeflated;
  std::string extra = {};
};

std::string Zip(const std::vector<Entry>& entries, bool zip64 = false) {
  std::string archive, directory;
  for (const auto& [name, content, style, given_extra] : entries) {
    const std::string packed = style == Entry::kStored ? content : Compress(content, oxu::Wrapper::kNone);
    std::string sizes = Le(packed.size(), 4) + Le(content.size(), 4), descriptor, extra = given_extra;
    if (style == Entry::kDescriptor) descriptor = "PK\7\x08...." + sizes;
    if (style == Entry::kLongDescriptor) descriptor = "PK\7\x08...." + Le(packed.size(), 8) + Le(content.size(), 8);
    if (style == Entry::kBareDescriptor) descriptor = "...." + sizes;
    if (!descriptor.empty()) sizes = Zeros(8);
    if (style == Entry::kZip64) {
      sizes = Le(UINT64_MAX, 8);
      if (extra.empty()) extra = Le(1, 2) + Le(16, 2) + Le(content.size(), 8) + Le(packed.size(), 8);
    }
    directory += Patched(Zeros(46), {{0, "PK\1\2"}, {28, Le(name.size(), 2)}, {42, Le(archive.size(), 4)}}) + name;
    archive += "PK\3\4" + Le(45, 2) + Le(descriptor.empty() ? 0 : 8, 2) + Le(style == Entry::kStored ? 0 : 8, 2) +
               Zeros(8) + sizes + Le(name.size(), 2) + Le(extra.size(), 2) + name + extra + packed + descriptor;
  }
  const std::size_t count = entries.size();
  std::string end;
  if (zip64) {
    end = "PK\6\6" + Zeros(20) + Le(count, 8) + Le(count, 8) + Le(directory.size(), 8) + Le(archive.size(), 8) +
          "PK\6\7" + Zeros(4) + Le(archive.size() + directory.size(), 8) + Zeros(4);
  }
  return archive + directory + end + "PK\5\6" + Zeros(4) + Le(count, 2) + Le(count, 2) +
         Le(directory.size(), 4) + Le(zip64 ? UINT32_MAX : archive.size(), 4) + Zeros(2);
}

const Entry kLarge{"large", std::string(20000, 'x'), Entry::kStored};
const std::string kOpenXml = "application/vnd.openxmlformats-officedocument.";

std::string Package(const std::string& types, Entry::Style style = Entry::kDeflated) {
  return Zip({{"[content_types].xml", types, style}});
}

TEST(ZipAgent, TellsPackagesByTheirContentTypes) {
  const auto office = [](Format general, Format format) { return std::vector<Verdict>{{general, 100}, {format, 100}}; };
  const std::string word = kOpenXml + "wordprocessingml";
  const auto docx = office(OfficeOpenxml, MSOfficeDocx);
  ExpectAnswers(ZipAgent, {
      {"document", Package(word), kWhole, sOk, docx},
      {"specific only", Package(word), kWhole, sOk, {{MSOfficeDocx, 100}}, {MSOfficeDocx}},
      {"never plain", Package(word), kWhole, eNotMatched, {}, {ArchiveZip}},
      {"template with macros", Package(word + " template macroEnabled"), kWhole, sOk, office(OfficeMSOfficeMacro, MSOfficeDotm)},
      {"embedded document", Package("<Default " + word + ".template>" + kOpenXml + "spreadsheetml"), kWhole, sOk, office(OfficeOpenxml, MSOfficeXlsx)},
      {"add-in", Package(kOpenXml + "spreadsheetml application/vnd.ms-excel.addin.macroEnabled"), kWhole, sOk, office(OfficeMSOfficeMacro, MSOfficeXlam)},
      {"as Excel names them", Package("<Default application/vnd.ms-excel.sheet.binary.macroEnabled.main>" + kOpenXml + "spreadsheetml"), kWhole, sOk, office(OfficeMSOfficeMacro, MSOfficeXlsb)},
      {"embedded binary sheets", Package("<Default application/vnd.ms-excel.sheet.binary.macroEnabled.12>" + kOpenXml + "presentationml"), kWhole, sOk, office(OfficeMSOfficeMacro, MSOfficePptm)},
      {"binary sheets", Package(kOpenXml + " application/vnd.ms-excel.sheet.binary"), kWhole, sOk, office(OfficeOpenxml, MSOfficeXlsb)},
      {"slide show", Package(kOpenXml + "presentationml.slideshow"), kWhole, sOk, office(OfficeOpenxml, MSOfficePpsx)},
      {"XPS", Package("application/vnd.ms-package.xps"), kWhole, sOk, {{OfficeXps, 100}}},
      {"app", Package("application/vnd.ms-appx.blockmap+xml"), kWhole, sOk, {{ExecutableAppx, 100}}},
      {"stored", Package(word, Entry::kStored), kWhole, sOk, docx},
      {"longer than is read", Package(word + Zeros(40000)), kWhole, sOk, docx},
      {"descriptor", Package(word, Entry::kDescriptor), kWhole, sOk, docx},
      {"long descriptor", Package(word, Entry::kLongDescriptor), kWhole, sOk, docx},
      {"bare descriptor", Package(word, Entry::kBareDescriptor), kWhole, eNotMatched},
      {"descriptor to come", Package(word, Entry::kDescriptor).substr(0, 80), kPartial, eBufferTooSmall},
      {"64-bit sizes", Package(word, Entry::kZip64), kWhole, sOk, docx},
      {"damaged", Patched(Package(word), {{49, "\xFF\xFF"}}), kWhole, eNotMatched}});
}

TEST(ZipAgent, WalksEntriesAndDirectory) {
  const Entry manifest{"META-INF/MANIFEST.MF", "Manifest-Version: 1.0"};
  const Entry android{"AndroidManifest.xml"};
  const std::string text = "application/vnd.oasis.opendocument.text";
  const std::string plain = Zip({{"a", "b"}});
  const std::string late_app = Zip({kLarge, kLarge, android});
  const std::string end_at_start = Le(1, 2) + Le(16, 2) + Le(0, 8) + Le(-std::uint64_t{51}, 8);
  ExpectAnswers(ZipAgent, {
      {"plain", plain, kWhole, sOk, {{ArchiveZip, 100}}},
      {"large", Zip({kLarge, kLarge}), kWhole, sOk, {{ArchiveZip, 100}}},
      {"prefix", Zeros(4090) + plain, kWhole, sOk, {{ArchiveZip, 80}}},
      {"prefix too long", Zeros(8163) + plain, kPartial, eNotMatched},
      {"OpenDocument", Zip({{"mimetype", text, Entry::kStored}}), kWhole, sOk, {{OfficeOdt, 100}}},
      {"packed type", Zip({{"mimetype", text}}), kWhole, eNotMatched},
      {"type not first", Zip({{"a"}, {"mimetype", text, Entry::kStored}}), kWhole, sOk, {{ArchiveZip, 100}}},
      {"Java", Zip({manifest}), kWhole, sOk, {{ArchiveJar, 100}}},
      {"Android manifest", Zip({{manifest.name, "Name: classes.dex"}}), kWhole, sOk, {{ExecutableApk, 100}}},
      {"Java mark", Zip({{"a", "", Entry::kStored, "\xFE\xCA\0\0"s}, kLarge, {"classes.dex"}}), kWhole, sOk, {{ExecutableApk, 100}}},
      {"long name of a class", Zip({{Repeated("folder/", 20) + "A.class"}, kLarge, {"classes.dex"}}), kWhole, sOk, {{ExecutableApk, 100}}},
      {"long name with a telling end", Zip({{Repeated("folder/", 20) + manifest.name}}), kWhole, sOk, {{ArchiveZip, 100}}},
      {"Java by directory", Zip({kLarge, manifest}), kWhole, sOk, {{ArchiveJar, 100}}},
      {"Android by directory", Zip({kLarge, manifest, android}), kWhole, sOk, {{ExecutableApk, 100}}},
      {"document between others", Zip({kLarge, {"[Content_Types].xml", kOpenXml}, kLarge}), kWhole, sOk, {{OfficeOpenxml, 100}}},
      {"only the directory leads on", Patched(late_app, {{18, Le(19999, 4)}}), kWhole, sOk, {{ExecutableApk, 100}}},
      {"so does the 64-bit one", Patched(Zip({kLarge, android}, true), {{18, Le(19999, 4)}}), kWhole, sOk, {{ExecutableApk, 100}}},
      {"no directory", late_app.substr(0, late_app.size() - 5), kWhole, sOk, {{ExecutableApk, 100}}},
      {"first entry to come", late_app.substr(0, 6000), kPartial, eBufferTooSmall},
      {"ends with its directory", Zip({android, kLarge}), kPartial, sOk, {{ExecutableApk, 100}}},
      {"more entries to come", late_app.substr(0, 35000), kPartial, sPartialOk, {{ArchiveZip, 100}}},
      {"no need to wait", late_app.substr(0, 35000), kPartial, sOk, {{ArchiveZip, 100}}, {ArchiveZip}},
      {"end that wraps to 0", Zip({{"a", "", Entry::kZip64, end_at_start}}), kWhole, eNotMatched}});
}
// clang-format on

TEST(ZipAgent, SearchesOnceForADescriptorThatManyEntriesShare) {
  constexpr std::size_t kEntries = 1000;
  const std::string entry = Patched(Zeros(46), {{0, "PK\3\4"}, {6, "\x08"}});
  const auto io = oxu::MakeObject<CountingIO>(Repeated(entry, kEntries) + Zeros(1 << 20) +
                                              "PK\7\x08" + Zeros(12) + entry);
  EXPECT_EQ(AskStream(ZipAgent, *io).verdicts(), (std::vector<Verdict>{{ArchiveZip, 100}}));
  EXPECT_LT(io->reads, 10 * kEntries);
}

TEST(ZipAgent, ReadsManySmallEntriesAtATime) {
  const std::string entry =
      Patched(Zeros(31 + 40), {{0, "PK\3\4"}, {18, "("}, {26, "\1"}, {30, "a"}});
  const auto io = oxu::MakeObject<CountingIO>(Repeated(entry, 20000));
  EXPECT_EQ(AskStream(ZipAgent, *io).verdicts(), (std::vector<Verdict>{{ArchiveZip, 100}}));
  EXPECT_LT(io->reads, 100u);
}

// Whose sizes stand behind them, between others that are skipped.
TEST(ZipAgent, ReadsManySmallEntriesOnce) {
  std::vector<Entry> entries{{"_rels/.rels"}};
  for (int i = 0; i < 100; ++i) {
    entries.push_back({"picture", std::string(9000, 'x'), Entry::kStored});
    entries.insert(entries.end(), 4, {"text", "x", Entry::kDescriptor});
  }
  entries.push_back({"[Content_Types].xml", kOpenXml});
  const std::string package = Zip(entries);
  const auto io = oxu::MakeObject<CountingIO>(package);
  EXPECT_EQ(AskStream(ZipAgent, *io).verdicts(), (std::vector<Verdict>{{OfficeOpenxml, 100}}));
  EXPECT_LE(io->bytes, package.size());
}

TEST(ZipAgent, BearsWithAnUnreadableByteBehindWhatItNeeds) {
  struct DamagedIO : oxu::MemoryIO {
    using MemoryIO::MemoryIO;
    result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
      std::uint64_t position = 0, end = 0;
      GetPosition(&position);
      GetSize(&end);
      return position + size > end - 50 ? oxu::eMediaError : MemoryIO::Read(buffer, size, read);
    }
  };
  std::vector<Entry> entries{{"_rels/.rels"}};
  entries.insert(entries.end(), 100, {"text", "x", Entry::kDescriptor});
  entries.push_back({"[Content_Types].xml", kOpenXml});
  const auto io = oxu::MakeObject<DamagedIO>(Zip(entries));
  EXPECT_EQ(AskStream(ZipAgent, *io).verdicts(), (std::vector<Verdict>{{OfficeOpenxml, 100}}));
}

// Wherever its directory leads: to headers far apart, or from the last to the first of some whose
// sizes stand behind all of them.
TEST(ZipAgent, ReadsAnArchiveOnceOrTwice) {
  const std::string first =
      "PK\3\4" + Zeros(14) + Repeated(Le(20000, 4), 2) + "\1" + Zeros(3) + "a" + Zeros(20000);
  for (const std::string& name : {std::string(4000, 'x'), "[Content_Types].xml"s}) {
    const std::string header =
        "PK\3\4" + Zeros(2) + "\x08" + Zeros(19) + Le(name.size(), 2) + Zeros(2);
    const std::string entry = header + name + Zeros(64 << 10);
    std::string archive = first + Repeated(entry, 16) + "PK\7\x08" + Zeros(12) + header, directory;
    for (std::size_t i = 20000; i-- > 0;) {
      directory +=
          Patched(Zeros(47),
                  {{0, "PK\1\2"}, {28, "\1"}, {42, Le(first.size() + i % 16 * entry.size(), 4)}});
    }
    archive += directory + "PK\5\6" + Zeros(4) + Repeated(Le(20000, 2), 2) +
               Le(directory.size(), 4) + Le(archive.size(), 4) + Zeros(2);
    const auto io = oxu::MakeObject<CountingIO>(archive);
    AskStream(ZipAgent, *io);
    EXPECT_LT(io->bytes, 3 * archive.size()) << name;
  }
}

}  // namespace
}  // namespace format_recognizer
