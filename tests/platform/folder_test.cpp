/*
 * Tests folder handles on a real temporary tree. The fixture opens way/home without following
 * links and puts a file of the same name but other content into elsewhere/home, so what a read
 * returns tells which directory was reached. The tests then swap the path under the open handle,
 * plant links, pass names with separators, kill processes in the middle of a save and hold a lease
 * on the file. They check both the returned error and what is on the disk afterwards.
 */
#include "platform/files/folder.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <iterator>

#include <gtest/gtest.h>

#include "support/small_disk.h"
#include "support/temporary_folder.h"

namespace oxu::platform {
namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t kReadAll = kAccessRead | kShareAll;

class FolderTest : public testing::Test {
 protected:
  // Tests rely on these contents: "ours" is four bytes long and starts with 'o', "victim" starts
  // with 'v'.
  FolderTest() {
    fs::create_directories(root_.path() / "way/home");
    root_.Write("way/home/file", "ours");
    fs::create_directories(root_.path() / "elsewhere/home");
    root_.Write("elsewhere/home/file", "victim");
    EXPECT_EQ(folder_.Open(root_.Name("way/home"), Folder::Links::kRefuse), kNoError);
  }

  // Declared before the folder, so that the handle is closed before the tree goes away.
  TemporaryFolder root_;
  Folder folder_;
};

TEST_F(FolderTest, StaysTheOneThatWasOpened) {
  // From here on the path way/home leads to elsewhere/home. A folder that looked itself up by path
  // again would read 'v', while the open one must still reach moved/home.
  fs::rename(root_.path() / "way", root_.path() / "moved");
  fs::create_directory_symlink("elsewhere", root_.path() / "way");

  File file;
  char first = 0;
  std::size_t read;
  ASSERT_EQ(folder_.OpenFile(u"file", kReadAll, kOpenExisting, 0, &file), kNoError);
  EXPECT_EQ(file.Read(&first, 1, &read), kNoError);
  EXPECT_EQ(first, 'o');
  EXPECT_EQ(folder_.RenameFile(u"file", u"kept", Existing::kKeep), kNoError);
  FileInformation information;
  EXPECT_EQ(folder_.GetInformation(u"kept", &information), kNoError);
  EXPECT_EQ(information.size, 4u);
  EXPECT_TRUE(information.is_own);
  EXPECT_EQ(folder_.DeleteFile(u"kept"), kNoError);
  EXPECT_EQ(folder_.GetInformation(u"kept", &information), kFileNotFound);
  EXPECT_EQ(root_.Read("elsewhere/home/file"), "victim");
}

TEST_F(FolderTest, FollowsLinksOnlyWhenToldTo) {
  fs::create_directory_symlink("way", root_.path() / "link");
  fs::create_symlink("file", root_.path() / "way/home/planted");
  Folder folder;
  // The link is in the middle of the path and its last part is a real directory, so refusing has
  // to cover more than the last part.
  EXPECT_EQ(folder.Open(root_.Name("link/home"), Folder::Links::kRefuse), kAccessDenied);
  EXPECT_EQ(folder.Open(root_.Name("way/home/file"), Folder::Links::kRefuse), kPathNotFound);
  EXPECT_EQ(folder.Open(root_.Name("absent"), Folder::Links::kRefuse), kPathNotFound);
  EXPECT_EQ(folder.Open(root_.Name("absent"), Folder::Links::kFollow), kPathNotFound);
  EXPECT_FALSE(folder.is_open());
  EXPECT_EQ(folder.Open(root_.Name("link/home/"), Folder::Links::kFollow), kNoError);

  File file;
  // What was chosen in Open also holds for the files opened later: the same link is followed
  // through one handle and refused through the other.
  EXPECT_EQ(folder.OpenFile(u"planted", kReadAll, kOpenExisting, 0, &file), kNoError);
  EXPECT_EQ(folder_.OpenFile(u"planted", kReadAll, kOpenExisting, 0, &file), kAccessDenied);
  EXPECT_EQ(folder.Open(u"", Folder::Links::kRefuse), kNoError);
}

TEST_F(FolderTest, TakesOnlyNames) {
  File file;
  // A backslash separates as a slash does. With kOpenAlways a name let through by mistake would
  // create a file, and with kReplace it could overwrite one.
  for (const char16_t* name : {u"", u".", u"..", u"../x", u"a/b", u"a\\b"}) {
    EXPECT_EQ(folder_.OpenFile(name, kReadAll, kOpenAlways, 0, &file), kInvalidName);
    EXPECT_EQ(folder_.RenameFile(u"file", name, Existing::kReplace), kInvalidName);
    EXPECT_EQ(folder_.DeleteFile(name), kInvalidName);
  }
}

// Where files get their names at once, as on a network's disk. Whose drafts are whose can't be told
// there, so each save removes its own.
TEST_F(FolderTest, SavesLeaveAloneWhatOthersMade) {
  const SmallDisk no_proc("/proc");  // without which no draft gets its name at the end
  if (!no_proc.mounted()) GTEST_SKIP() << "Needs the right to mount";
  const fs::path home = root_.path() / "way/home";
  const auto files = [&] { return std::distance(fs::directory_iterator(home), {}); };
  root_.Write("way/home/file.20261227T082800Z.draft", "a user's own");
  // The child dies inside the callback, so its draft stays. With the file and the user's own draft
  // there are 2 entries, then 3, 4 and 5, which also shows that a later save does not clear away
  // an earlier one's draft.
  for (int killed = 1; killed <= 3; ++killed) {
    const pid_t saver = fork();
    if (saver == 0) (void)folder_.ReplaceFile(u"file", "x", [](File&) -> Error { _exit(0); });
    ASSERT_EQ(waitpid(saver, nullptr, 0), saver);
    EXPECT_EQ(root_.Read("way/home/file"), "ours");
    EXPECT_EQ(files(), 2 + killed);
  }

  const auto keep_rights = [](File&) { return kNoError; };
  // The inner save begins and ends while the outer one is still writing, so the outer one is put
  // in place last and wins. Both drafts are gone then, and the three of the killed processes
  // remain.
  ASSERT_EQ(folder_.ReplaceFile(u"file", "last",
                                [&](File&) {  // while another is being written
                                  EXPECT_EQ(folder_.ReplaceFile(u"file", "first", keep_rights),
                                            kNoError);
                                  EXPECT_EQ(root_.Read("way/home/file"), "first");
                                  return kNoError;
                                }),
            kNoError);
  EXPECT_EQ(root_.Read("way/home/file"), "last");
  EXPECT_EQ(files(), 2 + 3);
}

TEST_F(FolderTest, WaitsForNoLease) {
  // A write lease makes another open wait until its holder gives way. The holder is this same
  // thread, so the open has to fail at once instead; closing the descriptor ends the lease.
  const int holder = open((root_.path() / "way/home/file").c_str(), O_RDONLY);
  // The system tells the holder with a signal, which must not end the test.
  fcntl(holder, F_SETSIG, SIGURG);
  if (fcntl(holder, F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "No leases here";
  File file;
  EXPECT_EQ(folder_.OpenFile(u"file", kReadAll, kOpenExisting, 0, &file), kSharingViolation);
  close(holder);
  EXPECT_EQ(folder_.OpenFile(u"file", kReadAll, kOpenExisting, 0, &file), kNoError);
}

}  // namespace
}  // namespace oxu::platform
