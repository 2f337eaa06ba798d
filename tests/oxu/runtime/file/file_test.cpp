/*
 * Checks the file, attribute and directory functions by the result codes they answer, using real
 * entries in a temporary folder. The standard library prepares the entries and confirms the
 * outcome independently. Where a question has a plain no for an answer, the code is sFalse, while
 * errors keep their own codes. Paths may use both slashes and backslashes.
 */
#include "oxu/runtime/file/file.h"

#include <unistd.h>

#include <set>

#include <gtest/gtest.h>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/path.h"
#include "support/temporary_folder.h"

namespace oxu::filesystem {
namespace {

constexpr std::uint32_t kReadWrite = platform::kAccessRead | platform::kAccessWrite;

class FilesystemTest : public testing::Test {
 protected:
  TemporaryFolder folder;
};

TEST_F(FilesystemTest, FileAnswersResultCodes) {
  const std::u16string path = folder.Name("file");
  File file;
  EXPECT_EQ(file.Open(path, kReadWrite, platform::kOpenExisting), eFileNotFound);
  EXPECT_EQ(file.Open(path, kReadWrite, platform::kCreateNew), sOk);
  File other;
  // Creation fails because the file exists, even though it is also held open. Opening it gives the
  // sharing violation, as neither side asked to share.
  EXPECT_EQ(other.Open(path, kReadWrite, platform::kCreateNew), eAlreadyExists);
  EXPECT_EQ(other.Open(path, kReadWrite, platform::kOpenExisting), eSharingViolation);

  std::uint32_t count = 0;
  std::uint64_t size = 0;
  EXPECT_EQ(file.Write("0123456789", 10, &count), sOk);
  EXPECT_EQ(count, 10u);
  // Changes the size from 10 to 12 without moving the position.
  EXPECT_EQ(file.SetSize(12), sOk);
  EXPECT_EQ(file.GetSize(&size), sOk);
  EXPECT_EQ(size, 12u);
  char buffer[8];
  EXPECT_EQ(file.Read(buffer, sizeof buffer, &count), sOk);  // the position is still 10
  // Two bytes remain between 10 and 12. A short read counts as success, so callers have to look at
  // the count.
  EXPECT_EQ(count, 2u);

  EXPECT_EQ(file.Close(), sOk);
  // Closing twice is harmless, but reading from a closed file is an error.
  EXPECT_EQ(file.Close(), sOk);
  EXPECT_EQ(file.Read(buffer, 1, &count), eInvalidHandle);
  EXPECT_EQ(DeleteFile(path), sOk);
  EXPECT_EQ(DeleteFile(path), eFileNotFound);
}

TEST_F(FilesystemTest, ExistenceAndKind) {
  folder.Write("file", "123");
  std::filesystem::create_directory(folder.path() / "folder");
  std::filesystem::create_directory_symlink("folder", folder.path() / "link");
  // A link is judged by itself and not by its target, so the link to a folder is no directory.
  // IsExists turns both codes for a missing path into sFalse, but an invalid name remains an error
  // for all three functions. That name is given with its length, as a plain literal would end at
  // the zero.
  constexpr struct {
    std::string_view name;
    result_t attributes;
    result_t exists;
    result_t directory;
  } kCases[] = {
      {"file", sOk, sOk, sFalse},
      {"folder", sOk, sOk, sOk},
      {"link", sOk, sOk, sFalse},
      {"absent", eFileNotFound, sFalse, eFileNotFound},
      {"absent/file", ePathNotFound, sFalse, ePathNotFound},
      {std::string_view("a\0b", 3), eInvalidPathName, eInvalidPathName, eInvalidPathName},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    // The iterator pair widens each character and keeps the zero inside the name.
    const std::u16string path = folder.Name("") + std::u16string(c.name.begin(), c.name.end());
    std::uint32_t attributes;
    EXPECT_EQ(GetAttributes(path, &attributes), c.attributes);
    EXPECT_EQ(IsExists(path), c.exists);
    EXPECT_EQ(IsDirectory(path), c.directory);
  }
  FileAttributesData data;
  EXPECT_EQ(GetAttributesData(folder.Name("file"), &data), sOk);
  EXPECT_EQ(data.size, 3u);
  EXPECT_LE(data.creation_time, data.last_write_time);
}

TEST_F(FilesystemTest, CreatesMissingFolders) {
  folder.Write("file", "");
  std::filesystem::create_directory(folder.path() / "real");
  std::filesystem::create_directory_symlink("real", folder.path() / "link");
  // Existing folders are no error, which the repeated row shows. Doubled, mixed and trailing
  // separators are accepted, and a link to a folder is followed, so link/inside appears as
  // real/inside. A regular file in the way is refused both as the last part and further up.
  constexpr struct {
    std::string_view name;
    result_t result;
  } kCases[] = {
      {"a/b/c", sOk},
      {"a/b/c", sOk},
      {"d//e\\f/", sOk},
      {"link/inside", sOk},
      {"file", eInvalidPathName},
      {"file/below/it", eInvalidPathName},
  };
  for (const auto& [name, result] : kCases) {
    EXPECT_EQ(CreateDirectories(folder.Name(name)), result) << name;
  }
  for (const char* name : {"a/b/c", "d/e/f", "real/inside"}) {
    EXPECT_TRUE(std::filesystem::is_directory(folder.path() / name)) << name;
  }
  // An empty path names nothing, whereas the root is simply a folder that exists already.
  EXPECT_EQ(CreateDirectories(u""), eInvalidArgument);
  EXPECT_EQ(CreateDirectories(u"/"), sOk);
}

TEST_F(FilesystemTest, CreatesFoldersBelowTheCurrentOne) {
  const std::filesystem::path former = std::filesystem::current_path();
  std::filesystem::current_path(folder.path());
  EXPECT_EQ(CreateDirectories(u"x\\y"), sOk);
  // The current folder belongs to the whole process, so it is set back before anything else runs.
  std::filesystem::current_path(former);
  EXPECT_TRUE(std::filesystem::is_directory(folder.path() / "x/y"));
}

TEST_F(FilesystemTest, IteratorStandsOnEveryEntry) {
  DirectoryIterator entry;
  EXPECT_EQ(entry.Open(folder.Name("absent")), eFileNotFound);
  ASSERT_EQ(entry.Open(folder.Name("")), sOk);
  // Open already stands on the first entry. An empty folder still has the two dot entries, so one
  // Next succeeds and the second reports the end.
  EXPECT_EQ(entry.Next(), sOk);
  EXPECT_EQ(entry.Next(), sFalse);

  folder.Write("a", "four");
  folder.Write("b", "four");
  std::set<std::u16string> names;
  result_t result = entry.Open(folder.Name(""));
  // The first entry is handled before the first call of Next; a loop that began with Next would
  // miss it.
  for (; result == sOk; result = entry.Next()) {
    // The dot entries are folders, whose size is not 4.
    if (!entry.name().starts_with(u'.')) {
      FileAttributesData data;
      EXPECT_EQ(entry.GetData(&data), sOk);
      EXPECT_EQ(data.size, 4u);
    }
    names.insert(std::u16string(entry.name()));
  }
  EXPECT_EQ(result, sFalse);
  // Compared as sets, since the order of entries in a folder is not fixed.
  EXPECT_EQ(names, (std::set<std::u16string>{u".", u"..", u"a", u"b"}));
}

}  // namespace
}  // namespace oxu::filesystem
