/*
 * Builds Windows executables byte by byte in memory and checks which version and icon resources
 * the extractor reads from them. VersionBlock and Named make the data, Lay turns a tree of
 * resources into a section, and Pe or Ne puts headers around the result, which OpenVersion and
 * OpenIcons hand over as a MemoryIO. Broken files are good ones patched with Put, or trees with
 * false sizes and links. The patches use fixed offsets into the headers that Pe writes, so a
 * change of its layout has to be followed there.
 */
#include <gtest/gtest.h>

#include "filesystem_services/file_information/file_information_extractor.h"
#include "oxu/runtime/io/memory_io.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using namespace std::string_literals;
using Bytes = std::string;

// The low byte comes first and higher bits are cut off, so 0x409 becomes 09 04. Long relies on the
// cut when it splits its number into two words.
Bytes Word(std::size_t n) { return {char(n), char(n >> 8)}; }
Bytes Long(std::size_t n) { return Word(n) + Word(n >> 16); }
// The negated size wraps round as an unsigned number, which leaves the missing bytes: 5 bytes give
// a remainder of 3, and 8 give 0.
Bytes Padded(Bytes bytes) { return bytes.append(-bytes.size() % 4, 0); }
// Overwrites in place, so later offsets stay valid as long as the part ends within the bytes. An
// offset beyond the end throws.
Bytes Put(Bytes bytes, std::size_t at, const Bytes& part) {
  return bytes.replace(at, part.size(), part);
}

// The wide form has 16-bit text and a type word in each node, as in PE files; the narrow form for
// NE files has single bytes and no type word.
Bytes VersionBlock(const std::string& company, bool wide = true) {
  const auto text = [wide](const std::string& ascii) {
    Bytes bytes;
    for (const char c : ascii + '\0') bytes += wide ? Word(c) : Bytes(1, c);
    return bytes;
  };
  // Every part is padded to four bytes, so nested nodes stay aligned wherever they land. The size
  // of wide text counts characters: "Makers" with its final zero is 14 bytes and is written as 7.
  // The node's own length is filled in last, when it is known.
  const auto node = [&](const char* key, Bytes value, Bytes children, bool is_text = false) {
    const Bytes head = Word(0) + Word(value.size() / (wide && is_text ? 2 : 1)) +
                       (wide ? Word(is_text) : "") + text(key);
    const Bytes whole = Padded(head) + Padded(value) + children;
    return Put(whole, 0, Word(whole.size()));
  };
  // The blanks are there to be trimmed: the version has to come out as "1.2" and the product name
  // as empty.
  const Bytes strings = node("CompanyName", text(company), "", true) +
                        node("FileVersion", text("  1.2 \t"), "", true) +
                        node("ProductName", text("   "), "", true);
  const Bytes fixed = Long(0xFEEF04BD) + Long(0) + Long(0x10002) + Long(0x30004) + Long(0x50006) +
                      Long(0x70008) + Bytes(28, 0);
  return node("VS_VERSION_INFO", fixed,
              node("StringFileInfo", "", node("040904b0", "", strings)) +
                  node("VarFileInfo", "", node("Translation", Word(0x409) + Word(0x4B0), "")));
}

// A directory, or else data.
struct Resource {
  std::uint32_t id;
  std::vector<Resource> below;
  Bytes data = {};
  // Written in place of the true size when it is larger, to make data that claims more than the
  // file holds.
  std::size_t claimed_size = 0;
};
Resource Named(std::uint32_t id, Bytes data) { return {id, {{0x409, {}, std::move(data)}}}; }

constexpr std::size_t kSectionAddress = 0x3000;

// Appends the resource with all below it and returns its offset, with the top bit set for a
// directory. Data follows its 16-byte entry, hence the 16 added to the address.
std::size_t Lay(const Resource& resource, Bytes& section) {
  const std::size_t at = section.size();
  if (resource.below.empty()) {
    section += Long(kSectionAddress + at + 16) +
               Long(std::max(resource.data.size(), resource.claimed_size)) + Bytes(8, 0) +
               Padded(resource.data);
    return at;
  }
  // Room for the entries is reserved first, since the offsets of the children are known only once
  // they are laid behind it. With one child, the directory takes 24 bytes and the child starts at
  // 24.
  section += Bytes(14, 0) + Word(resource.below.size()) + Bytes(resource.below.size() * 8, 0);
  for (std::size_t i = 0; i < resource.below.size(); ++i) {
    const Bytes entry = Long(resource.below[i].id) + Long(Lay(resource.below[i], section));
    section.replace(at + 16 + i * 8, 8, entry);
  }
  return at | 0x80000000;
}

// 2, 58 and 4 bytes make a header of 64, whose last number says that the next header starts at 64.
const Bytes kDosHeader = "MZ" + Bytes(58, 0) + Long(64);

Bytes Pe(const Bytes& section, bool is_64_bit = true) {
  // The optional header ends in 16 directory entries of 8 bytes. The one for resources is the
  // third, so it starts 128 - 16 = 112 bytes before the end in both formats.
  const std::size_t size = is_64_bit ? 240 : 224;
  const Bytes optional = Put(Put(Bytes(size, 0), 0, Word(is_64_bit ? 0x20B : 0x10B)), size - 112,
                             Long(kSectionAddress) + Long(section.size()));
  // The optional header starts at 64 + 24 = 88 and the section count is at 70, which the tests
  // below patch. The section's data starts at 512.
  Bytes file = kDosHeader + "PE\0\0\0\0"s + Word(1) + Bytes(12, 0) + Word(size) + Word(0) +
               optional + Bytes(8, 0) + Long(section.size()) + Long(kSectionAddress) + Long(0) +
               Long(512);
  file.resize(512);
  return file + section;
}

Bytes Pe(const std::vector<Resource>& types, bool is_64_bit = true) {
  Bytes section;
  Lay({0, types}, section);
  return Pe(section, is_64_bit);
}

// The resource table follows the 64-byte header and counts in units of 1 << 4 = 16 bytes. The
// version entry's 16 and 32 thus mean offset 256 and length 512, which the two resizes produce.
// The type before it has to be skipped.
Bytes Ne(const Bytes& block) {
  Bytes file = kDosHeader + Put("NE" + Bytes(62, 0), 36, Word(64)) + Word(4) +  //
               Word(0x8002) + Word(1) + Bytes(4 + 12, 0) +                      //
               Word(0x8010) + Word(1) + Long(0) + Word(16) + Word(32) + Bytes(8, 0) + Word(0);
  file.resize(256);
  (file += block).resize(256 + 512);
  return file;
}

class FileInformationTest : public testing::Test {
 protected:
  FileInformationTest() {
    Object<FileInformationExtractor>::CreateInstance(services_.locator.get(), extractor_);
  }
  // The test's reference to the MemoryIO ends with this call, so a result that reads the file
  // later must hold it itself.
  result_t OpenVersion(Bytes file) {
    return extractor_->OpenVersionInfo(MakeObject<MemoryIO>(std::move(file)).get(), version_.Ref());
  }
  result_t OpenIcons(Bytes file) {
    return extractor_->OpenIcons(MakeObject<MemoryIO>(std::move(file)).get(), icons_.Ref());
  }

  TestServices services_;
  ObjectPtr<FileInformationExtractor> extractor_;
  ObjectPtr<IVersionInfo> version_;
  ObjectPtr<IIconList> icons_;
};

TEST_F(FileInformationTest, ReadsTheVersionOfEveryFormat) {
  const std::vector<Resource> types{{16, {Named(1, VersionBlock("Makers"))}}};
  for (const Bytes& file : {Pe(types), Pe(types, false), Ne(VersionBlock("Makers", false))}) {
    ASSERT_EQ(OpenVersion(file), sOk);
    FixedVersion fixed;
    EXPECT_EQ(version_->GetFixedVersion(&fixed), sOk);
    EXPECT_EQ(fixed.file, (VersionNumber{1, 2, 3, 4}));
    EXPECT_EQ(fixed.product, (VersionNumber{5, 6, 7, 8}));
    vector_t<wstring_t> names;
    EXPECT_EQ(version_->GetLocaleNames(&names), sOk);
    // The block has the name in small letters. It is listed in capitals, yet can be asked for in
    // either case.
    EXPECT_TRUE(names == vector_t<wstring_t>{u"040904B0"});

    VersionStrings strings;
    EXPECT_EQ(version_->GetStringsForLocaleName(u"040904b0", &strings), sOk);
    EXPECT_TRUE(strings.CompanyName == u"Makers" && strings.FileVersion == u"1.2" &&
                strings.ProductName.empty());
    EXPECT_EQ(version_->GetStrings(0x040704B0, &strings), eNotFound);
    EXPECT_TRUE(Failed(version_->GetStringsForLocaleName(u"40904b0", &strings)));
  }
}

TEST_F(FileInformationTest, PrefersTheSystemsLanguageAndThenEnglish) {
  // Each block has the same table inside, so the company tells which language's block was chosen.
  // For Japanese, which is missing, English wins although German comes first.
  const Bytes file = Pe({{16,
                          {{1,
                            {{0x407, {}, VersionBlock("German")},
                             {0x809, {}, VersionBlock("English")},
                             {0x40C, {}, VersionBlock("French")}}}}}});
  for (const auto& [locale, company] :
       {std::pair{"fr_FR.UTF-8", u"French"}, {"ja_JP", u"English"}}) {
    setenv("LC_ALL", locale, true);
    ASSERT_EQ(OpenVersion(file), sOk);
    VersionStrings strings;
    version_->GetStrings(0x040904B0, &strings);
    EXPECT_TRUE(strings.CompanyName == company) << locale;
  }
  unsetenv("LC_ALL");
}

TEST_F(FileInformationTest, RefusesBrokenAndHostileFiles) {
  const Bytes good = Pe({{16, {Named(1, VersionBlock("x"))}}});
  // A directory of 1000 entries that all point back to offset 0, the directory itself. Without a
  // limit, the walk would branch a thousandfold at each level.
  Bytes circle = Bytes(14, 0) + Word(1000);
  for (int i = 0; i < 1000; ++i) circle += Long(16) + Long(0x80000000);
  // In turn: a file cut short, a wrong first signature, a wrong kind of optional header, no
  // sections, no version type, data that claims 4 GB, a block longer than its data, and the
  // circle.
  const std::pair<Bytes, result_t> cases[] = {
      {"MZ", eInvalidSize},
      {Put(good, 0, "ZM"), eUnusableExecutable},
      {Put(good, 88, Word(0x107)), eUnusableExecutable},
      {Put(good, 70, Word(0)), eNotFound},
      {Pe({{3, {Named(1, "icon")}}}), eUnusableExecutable},
      {Pe({{16, {{1, {{0x409, {}, VersionBlock("x"), 0xFFFFFFFF}}}}}}), eUnusableExecutable},
      {Pe({{16, {Named(1, Word(0x7000))}}}), eNotFound},
      {Pe(circle), eUnusableExecutable},
  };
  for (const auto& c : cases) EXPECT_EQ(OpenVersion(c.first), c.second) << &c - cases;
  EXPECT_TRUE(services_.tracer->lines().empty());
  EXPECT_EQ(OpenIcons(good), eNotFound);
  EXPECT_EQ(OpenIcons(Ne("")), eInvalidSignature);
}

TEST_F(FileInformationTest, GivesUpOnCountlessIconsInCountlessSections) {
  std::vector<Resource> icons;
  for (std::uint32_t id = 1; id <= 2000; ++id) icons.push_back(Named(id, "icon"));
  Bytes section;
  Lay({0, {{3, icons}, {14, {Named(1, "group")}}}}, section);

  // The section table starts at 64 + 24 + 240 = 328, and 0xFFFF is the largest count that its
  // 16-bit field can hold.
  constexpr std::size_t kTable = 328, kHeader = 40, kSections = 0xFFFF;
  const Bytes plain = Pe(section);
  // The one real section header goes last, so finding an address means passing all the empty ones.
  // Its data now starts behind the table, at 328 + 65535 * 40 = 2621728.
  const Bytes last = Put(plain.substr(kTable, kHeader), 20, Long(kTable + kSections * kHeader));
  ASSERT_EQ(OpenIcons(Put(plain.substr(0, kTable), 70, Word(kSections)) +
                      Bytes((kSections - 1) * kHeader, 0) + last + section),
            sOk);
  vector_t<std::uint8_t> data;
  // 2000 icons looked up among 65535 headers would take some 131 million steps. The file still
  // opens; reading an icon is what fails, even for the first, whose data is whole.
  EXPECT_EQ(icons_->GetIconData(1, &data), eUnusableExecutable);
}

TEST_F(FileInformationTest, DescribesIconsByTheirImages) {
  // The height of 64 is double, as an icon's bitmap counts its mask as well; the entry expected
  // below has size 32 and 8 bits.
  const Bytes bitmap = Long(40) + Long(32) + Long(64) + Word(1) + Word(8) + Bytes(30, 'b');
  // The header states a width of 256 and 8 bits for each of four channels, which makes the 32 bits
  // expected below.
  const Bytes png = "\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\1\0\0\0\1\0\x08\x06"s + Bytes(20, 0);
  // The 12 bytes before each id stay zero, so size and depth can come only from the images
  // themselves.
  const auto group = [](std::vector<int> ids) {
    Bytes bytes = Long(0x10000) + Word(ids.size());
    for (const int id : ids) bytes += Bytes(12, 0) + Word(id);
    return Named(1, bytes);
  };
  ASSERT_EQ(
      OpenIcons(Pe({{3,
                     {Named(1, bitmap),
                      Named(2, png),
                      Named(3, Put(bitmap, 0, Long(12))),
                      Named(4, "tiny"),
                      {5, {{0x409, {}, bitmap, 0xFFFFFFFF}}}}},
                    {14, {group({1, 2}), group({3}), group({4}), group({9}), {7, {}, "x"}}}})),
      sOk);
  std::uint32_t count;
  EXPECT_EQ(icons_->GetGroupCount(&count), sOk);
  EXPECT_EQ(count, 5u);
  vector_t<IconEntry> icons;
  std::uint32_t index = 0;
  // The results follow the order of the groups: two good images, a bitmap with a wrong header
  // size, one too short, an icon that doesn't exist, data in place of a directory, and an index
  // past the end.
  for (result_t result : {sOk, eInvalidType, eInvalidSize, eNotFound, eUnexpected, eOutOfRange}) {
    EXPECT_EQ(icons_->GetGroup(index++, &icons), result);
  }
  // Still the entries of the first group: the failed calls after it must leave the output alone.
  EXPECT_TRUE((icons == vector_t<IconEntry>{{1, 32, 8}, {2, 256, 32}}));

  vector_t<std::uint8_t> data;
  EXPECT_EQ(icons_->GetIconData(1, &data), sOk);
  EXPECT_EQ(Bytes(data.begin(), data.end()), bitmap);
  EXPECT_EQ(icons_->GetIconData(5, &data), eInvalidSignature);
}

}  // namespace
}  // namespace oxu
