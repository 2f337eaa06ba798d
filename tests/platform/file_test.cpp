/*
 * Checks File and the path functions around it against real files in a temporary folder, so the
 * answers depend on the kernel and the file system. Many tests open one path twice, as a holder
 * and a comer, to see which access, sharing and disposition get along. Others replace a file and
 * check what must survive: links, owner, group, access list and mode. Some change state of the
 * whole process, such as user ids or the descriptor limit, and set it back before they judge the
 * result. Tests that need root, mounts or access lists skip themselves where these are lacking.
 */
#include "platform/files/file.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <limits>
#include <set>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "platform/files/access_list.h"
#include "platform/files/directory.h"
#include "platform/files/whole_file.h"
#include "platform/process/clock.h"
#include "support/small_disk.h"
#include "support/temporary_folder.h"

namespace oxu::platform {
namespace {

// Carries no share flag, so a file opened with this alone keeps other readers and writers out
// until it is closed.
constexpr std::uint32_t kReadWrite = kAccessRead | kAccessWrite;

// GoogleTest builds a new fixture for each test, so names like "file" can be used again without
// meeting leftovers.
class FileTest : public testing::Test {
 protected:
  TemporaryFolder folder;
};

TEST_F(FileTest, Dispositions) {
  constexpr struct {
    std::uint32_t disposition;
    Error on_missing;
    Error on_existing;
    std::string_view content;  // of the existing file afterwards
  } kCases[] = {
      {kCreateAlways, kNoError, kNoError, ""},
      {kCreateNew, kNoError, kAlreadyExists, "old"},
      {kOpenAlways, kNoError, kNoError, "old"},
      {kOpenExisting, kFileNotFound, kNoError, "old"},
      {kTruncateExisting, kFileNotFound, kNoError, ""},
      {6, kInvalidParameter, kInvalidParameter, "old"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.disposition);
    // The number in the name gives each disposition its own missing file, because some of them
    // create it.
    const std::string missing = "missing" + std::to_string(c.disposition);
    File file;
    EXPECT_EQ(file.Open(folder.Name(missing), kReadWrite, c.disposition), c.on_missing);
    EXPECT_EQ(file.is_open(), c.on_missing == kNoError);
    EXPECT_EQ(std::filesystem::exists(folder.path() / missing), c.on_missing == kNoError);
    // The existing file is written anew each round, since an earlier disposition may have emptied
    // it. The same File object is opened again here, even when the first Open succeeded.
    EXPECT_EQ(file.Open(folder.Write("existing", "old"), kReadWrite, c.disposition), c.on_existing);
    EXPECT_EQ(folder.Read("existing"), c.content);
  }
}

// The error depends on which part of the path fails. A missing last part is kFileNotFound, while a
// missing folder, or a file used as one, is kPathNotFound. A bare name has no folder part and
// still counts as a missing file. The name of 300 letters is longer than the 255 bytes Linux
// allows.
TEST_F(FileTest, TellsMissingFilesFromMissingFolders) {
  folder.Write("file", "");
  const struct {
    std::u16string path;
    Error error;
  } cases[] = {
      {folder.Name("absent"), kFileNotFound},
      {folder.Name("absent/file"), kPathNotFound},
      {folder.Name("file/below"), kPathNotFound},
      {folder.Name("."), kAccessDenied},
      {u"absent in the current folder", kFileNotFound},
      {u"", kPathNotFound},
      {folder.Name(std::string(300, 'n')), kInvalidName},
  };
  for (const auto& [path, error] : cases) {
    File file;
    EXPECT_EQ(file.Open(path, kAccessRead | kShareAll, kOpenExisting), error);
  }
  File directory;
  // The same folder that was refused above opens once backup semantics are asked for.
  EXPECT_EQ(directory.Open(folder.Name("."), kAccessRead, kOpenExisting, kOptionBackupSemantics),
            kNoError);
}

// Emptying counts as writing, whatever access is asked for. Access 0 alone gets past an exclusive
// holder, as ShareModes shows, but together with kCreateAlways or kTruncateExisting it must be
// refused and the four bytes must stay.
TEST_F(FileTest, IsEmptiedOnlyWhenItsHolderSharesWriting) {
  for (const std::uint32_t access : {kAccessWrite | kShareAll, 0u, kAccessRead | kShareAll}) {
    for (const Disposition disposition : {kCreateAlways, kTruncateExisting}) {
      const std::u16string path = folder.Write("file", "kept");
      File holder;
      File comer;
      std::uint64_t size = 0;
      ASSERT_EQ(holder.Open(path, kReadWrite, kOpenExisting), kNoError);
      EXPECT_EQ(comer.Open(path, access, disposition), kSharingViolation);
      EXPECT_EQ(holder.GetSize(&size), kNoError);
      EXPECT_EQ(size, 4u);

      ASSERT_EQ(holder.Close(), kNoError);
      ASSERT_EQ(comer.Open(path, access, disposition), kNoError);
      EXPECT_EQ(comer.GetSize(&size), kNoError);
      EXPECT_EQ(size, 0u);
      std::size_t written = 0;
      // The file was emptied even for a comer without write access, yet that comer still may not
      // write through its File.
      EXPECT_EQ(comer.Write("x", 1, &written), access & kAccessWrite ? kNoError : kAccessDenied);
    }
  }
}

TEST_F(FileTest, ThatIsReplacedStaysItsOwners) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can write another user's private file";
  const std::u16string path = folder.Write("file", "old");
  // Copies UTF-16 units to bytes one by one, which keeps the path intact as long as it is plain
  // ASCII.
  const std::string native(path.begin(), path.end());
  ASSERT_EQ(chown(native.c_str(), 12345, 23456), 0);
  // Root does the replacing, so a new file put in place without further care would belong to root.
  ASSERT_EQ(ReplaceFile(path, "new"), kNoError);
  struct stat status;
  ASSERT_EQ(stat(native.c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, 12345u);
  EXPECT_EQ(status.st_gid, 23456u);
}

TEST_F(FileTest, SavesThatMeetDontFail) {
  const SmallDisk no_proc("/proc");  // without which no draft gets its name at the end
  if (!no_proc.mounted()) GTEST_SKIP() << "Needs the right to mount";
  const std::u16string path = folder.Write("file", "old");
  std::vector<std::jthread> savers;
  for (int i = 0; i < 4; ++i) {
    savers.emplace_back([&] {
      // Four threads make 2000 saves of one name. Each must succeed, even when another save is
      // under way in the same folder.
      for (int round = 0; round < 500; ++round) ASSERT_EQ(ReplaceFile(path, "new"), kNoError);
    });
  }
  // Destroying a jthread joins it, so no save is running when the entries are counted. One entry
  // means that no draft was left behind.
  savers.clear();
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

// As by a service that acts for the owner of a folder that is closed to the service's own user.
TEST_F(FileTest, IsSavedByWhoeverActs) {
  const SmallDisk no_proc("/proc");
  if (!no_proc.mounted()) GTEST_SKIP() << "Needs the right to mount";
  // Changes the real user id alone; -1 leaves the effective id at 0. The kernel judges file access
  // by the effective id, so a check by the real one, as access() makes it, would give the wrong
  // answer here.
  ASSERT_EQ(setreuid(65534, static_cast<uid_t>(-1)), 0);
  // An expectation rather than an assertion, because an early return would leave the process with
  // the changed user id.
  EXPECT_EQ(ReplaceFile(folder.Name("file"), "new"), kNoError);
  ASSERT_EQ(setreuid(0, static_cast<uid_t>(-1)), 0);
  EXPECT_EQ(folder.Read("file"), "new");
}

TEST_F(FileTest, ThatIsReplacedIsTheOneThatWasNamed) {
  const std::filesystem::path& root = folder.path();
  std::string content;

  // A link may lead to where nothing is yet.
  std::filesystem::create_directory(root / "real");
  // The target is relative to the folder of the link and does not exist yet. The save has to
  // create real/settings and leave the link itself alone.
  std::filesystem::create_symlink("real/settings", root / "link");
  ASSERT_EQ(ReplaceFile(folder.Name("link"), "new"), kNoError);
  EXPECT_TRUE(std::filesystem::is_symlink(root / "link"));
  EXPECT_EQ(ReadWholeFile(folder.Name("real/settings"), &content), kNoError);
  EXPECT_EQ(content, "new");

  // The system's link to an open file tells a name that may be gone.
  File unnamed;
  ASSERT_EQ(unnamed.Open(folder.Write("gone", "something longer"), kReadWrite, kOpenExisting),
            kNoError);
  ASSERT_EQ(DeleteFile(folder.Name("gone")), kNoError);
  // For a deleted file this link reads as the old path with " (deleted)" after it. Taking that
  // text for a path would create a stray file, so the open file itself must receive the content.
  const std::string link = "/proc/self/fd/" + std::to_string(unnamed.descriptor());
  ASSERT_EQ(ReplaceFile(std::u16string(link.begin(), link.end()), "new"), kNoError);
  char text[10];
  std::size_t size = 0;
  EXPECT_EQ(unnamed.ReadAt(0, text, sizeof text, &size), kNoError);
  // The old content was 16 bytes long. Reading back just three shows that it was cut off and not
  // merely overwritten at the start.
  EXPECT_EQ(std::string_view(text, size), "new");
  EXPECT_FALSE(std::filesystem::exists(root / "gone (deleted)"));

  // No name is too long for its draft's.
  const std::string long_name(NAME_MAX, 'n');
  EXPECT_EQ(ReplaceFile(folder.Name(long_name), "new"), kNoError);
  EXPECT_TRUE(std::filesystem::remove(root / long_name));

  // What is no file stays what it is.
  ASSERT_EQ(mkfifo((root / "pipe").c_str(), 0600), 0);
  EXPECT_EQ(ReplaceFile(folder.Name("pipe"), "new"), kAccessDenied);
  EXPECT_TRUE(std::filesystem::is_fifo(root / "pipe"));
  if (geteuid() != 0) GTEST_SKIP() << "only root can make devices and be another user";
  // Device 1:3 is the null device on Linux. The save must write into it, as a rename over the name
  // would turn the device into a regular file.
  ASSERT_EQ(mknod((root / "null").c_str(), S_IFCHR | 0600, makedev(1, 3)), 0);
  EXPECT_EQ(ReplaceFile(folder.Name("null"), "new"), kNoError);
  EXPECT_TRUE(std::filesystem::is_character_file(root / "null"));

  // A folder of somebody else's takes no new file, but the one in it may be this user's.
  const std::u16string theirs = folder.Write("real/theirs", "something longer");
  std::filesystem::permissions(root, std::filesystem::perms(0755));
  std::filesystem::permissions(root / "real", std::filesystem::perms(0755));
  std::filesystem::permissions(root / "real/theirs", std::filesystem::perms(0666));
  // Only the effective user id changes, so the process can become root again. The result is kept
  // until then. The checks are expectations because GoogleTest's assertions cannot be used in a
  // function that returns a value.
  const auto replace_as_nobody = [&](std::string_view text) {
    EXPECT_EQ(seteuid(65534), 0);
    const Error error = ReplaceFile(theirs, text);
    EXPECT_EQ(seteuid(0), 0);
    return error;
  };
  EXPECT_EQ(replace_as_nobody("new"), kNoError);
  EXPECT_EQ(ReadWholeFile(theirs, &content), kNoError);
  EXPECT_EQ(content, "new");

  // A folder for all doesn't make their files this user's.
  std::filesystem::permissions(root / "real", std::filesystem::perms(0777));
  std::filesystem::permissions(root / "real/theirs", std::filesystem::perms(0644));
  // Renaming over the file would succeed, since the kernel asks for rights to the folder and not
  // to the file. The refusal has to come from a look at the file's own rights.
  EXPECT_EQ(replace_as_nobody("newer"), kAccessDenied);
  EXPECT_EQ(folder.Read("real/theirs"), "new");
}

TEST_F(FileTest, ThatIsReplacedServesWhomItServed) {
  const std::u16string path = folder.Write("file", "old");
  const std::string native = folder.path() / "file";
  // User 12345 may read and write while the owning group may do nothing. Plain mode bits cannot
  // say this, so copying the mode alone would lose it.
  const AccessList list = {{acl::kOwner, 6},
                           {{ACL_USER, 12345}, 6},
                           {acl::kOwningGroup, 0},
                           {acl::kMask, 6},
                           {acl::kOthers, 0}};
  File file;
  ASSERT_EQ(file.Open(path, kReadWrite | kShareAll, kOpenExisting), kNoError);
  if (WriteAccessList(file, list) == kNotSupported) GTEST_SKIP() << "needs access lists";
  ASSERT_EQ(ReplaceFile(path, "new"), kNoError);
  AccessList kept;
  // Opened again because the name may now belong to a new file, while the old descriptor would
  // still show the former one.
  ASSERT_EQ(file.Open(path, kAccessRead | kShareAll, kOpenExisting), kNoError);
  ASSERT_EQ(ReadAccessList(file, &kept), kNoError);
  EXPECT_EQ(kept, list);

  if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
  // A new file is its maker's, and he can give it the former one's group only when that is his own.
  ASSERT_EQ(chown(folder.path().c_str(), 65534, 65534), 0);
  // With the set-group-id bit, new files in the folder take its group, 65534. For the round with
  // 23456, the saver must therefore set the group itself.
  ASSERT_EQ(chmod(folder.path().c_str(), S_ISGID | 0700), 0);
  for (const gid_t own_group : {65534u, 23456u}) {
    // The save hands the file to user 65534, so each round first restores the former owner and
    // group.
    ASSERT_EQ(chown(native.c_str(), 12345, 23456), 0);
    ASSERT_EQ(file.Open(path, kReadWrite | kShareAll, kOpenExisting), kNoError);
    ASSERT_EQ(WriteAccessList(file, {{acl::kOwner, 6},
                                     {{ACL_USER, 65534}, 6},
                                     {acl::kOwningGroup, 4},
                                     {acl::kMask, 6},
                                     {acl::kOthers, 0}}),
              kNoError);
    // The group is changed while the process is still root, as user 65534 could not choose it. The
    // way back runs in reverse: first the user, then the group.
    ASSERT_TRUE(setegid(own_group) == 0 && seteuid(65534) == 0);
    const Error error = ReplaceFile(path, "newer");
    ASSERT_TRUE(seteuid(0) == 0 && setegid(0) == 0);
    EXPECT_EQ(error, kNoError);
    EXPECT_EQ(folder.Read("file"), "newer");
    ASSERT_EQ(file.Open(path, kAccessRead | kShareAll, kOpenExisting), kNoError);
    struct stat status;
    ASSERT_EQ(fstat(file.descriptor(), &status), 0);
    EXPECT_EQ(status.st_uid, 65534u);
    EXPECT_EQ(status.st_gid, own_group);
    ASSERT_EQ(ReadAccessList(file, &kept), kNoError);
    // The former owner no longer owns the file and keeps his rights through an entry of his own.
    // The extra parentheses stop the macro from splitting its arguments at the comma in the
    // braces.
    EXPECT_EQ((kept[{ACL_USER, 12345}]), 6);
    const AccessList::key_type former_group{ACL_GROUP, 23456};
    // In the first round the new file has group 65534, so the former group's right 4 moves to a
    // named entry. In the second the file has group 23456 again and the right stays with the
    // owning group. A missing entry would read as 0 and fail the comparison.
    EXPECT_EQ(kept[own_group == 23456 ? acl::kOwningGroup : former_group], 4);
  }
}

TEST_F(FileTest, ThatIsReplacedKeepsItsRightsThoughDescriptorsRunOut) {
  const std::u16string path = folder.Write("file", "old");
  const auto native = folder.path() / "file";
  // Differs from the 0600 of a newly created file, so rights that were not carried over show up.
  constexpr auto kRights = std::filesystem::perms(0604);
  permissions(native, kRights);
  rlimit former;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &former), 0);
  // dup returns the lowest free descriptor, which is where the limit starts. If that is 3 and two
  // are to be free, the limit of 5 allows just 3 and 4.
  const int next = dup(0);
  close(next);
  for (rlim_t free = 0; free < 6; ++free) {
    const rlimit few{next + free, former.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    const Error error = ReplaceFile(path, "new");
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &former), 0);
    // The save may fail for want of descriptors, so its error is only printed. What must hold in
    // every round is that the name still has its rights.
    EXPECT_EQ(status(native).permissions(), kRights) << free << " " << error;
  }
  EXPECT_EQ(folder.Read("file"), "new");
}

// The kernel hands its own files out a page at a time.
TEST_F(FileTest, OfTheKernelIsReadToItsEnd) {
  std::string content;
  ASSERT_EQ(ReadWholeFile(u"/proc/kallsyms", &content), kNoError);
  std::string expected;
  std::ifstream file("/proc/kallsyms");
  // The last part is usually shorter than the buffer and makes read fail, but gcount still tells
  // how much arrived. The loop ends when nothing came.
  for (char part[100]; file.read(part, sizeof part) || file.gcount() > 0;) {
    expected.append(part, static_cast<std::size_t>(file.gcount()));
  }
  // More than two pages of 4096 bytes, so a reader that stops after the first page is caught.
  ASSERT_GT(expected.size(), 10000u);
  // Compared inside EXPECT_TRUE so that a failure does not print both long texts.
  EXPECT_TRUE(content == expected);
}

// Sharing must agree both ways: each side has to allow what the other does. A holder that writes
// and shares reading refuses a reader that shares only reading, because that reader does not
// tolerate the holder's writing. It accepts one that shares both.
TEST_F(FileTest, ShareModes) {
  constexpr std::uint32_t kSharesReading = kShareRead;
  constexpr std::uint32_t kSharesBoth = kShareRead | kShareWrite;
  constexpr struct {
    std::uint32_t first;
    std::uint32_t second;
    Error error;
  } kCases[] = {
      {kAccessRead | kSharesReading, kAccessRead | kSharesReading, kNoError},
      {kAccessRead | kSharesReading, kReadWrite | kSharesReading, kSharingViolation},
      {kReadWrite | kSharesReading, kReadWrite | kSharesReading, kSharingViolation},
      {kReadWrite | kSharesReading, kAccessRead | kSharesReading, kSharingViolation},
      {kReadWrite | kSharesReading, kAccessRead | kSharesBoth, kNoError},
      {kReadWrite | kSharesBoth, kReadWrite | kSharesBoth, kNoError},
      {kAccessRead, kAccessRead | kSharesReading, kSharingViolation},
      {kReadWrite, kAccessWrite | kSharesBoth, kSharingViolation},
      {kAccessRead | kSharesReading, kAccessWrite | kSharesBoth, kSharingViolation},
      {kReadWrite, 0, kNoError},  // only to ask for facts
  };
  const std::u16string path = folder.Write("file", "kept");
  for (const auto& [first, second, error] : kCases) {
    SCOPED_TRACE(testing::Message() << std::hex << first << " then " << second);
    File holder;
    File comer;
    ASSERT_EQ(holder.Open(path, first, kOpenExisting), kNoError);
    EXPECT_EQ(comer.Open(path, second, kOpenExisting), error);
    EXPECT_EQ(holder.Close(), kNoError);
    // Once the holder is gone the same request succeeds, which shows that the refusal was due to
    // the holder alone.
    EXPECT_EQ(comer.Open(path, second, kOpenExisting), kNoError);
  }
}

// The sharing check has to come before the emptying. An open that truncated at once would report
// the violation after the content was lost.
TEST_F(FileTest, RefusedOpenDoesNotEmptyTheFile) {
  const std::u16string path = folder.Write("file", "kept");
  File holder;
  ASSERT_EQ(holder.Open(path, kReadWrite | kShareRead, kOpenExisting), kNoError);
  for (const std::uint32_t disposition : {kCreateAlways, kTruncateExisting}) {
    File comer;
    EXPECT_EQ(comer.Open(path, kReadWrite | kShareRead, disposition), kSharingViolation);
  }
  EXPECT_EQ(folder.Read("file"), "kept");
}

// Whoever holds a lock file holds the one that has the name, not one that was deleted meanwhile.
TEST_F(FileTest, ExclusiveHoldersExcludeEachOther) {
  const std::u16string path = folder.Name("lock");
  std::atomic<int> holders = 0;
  std::atomic<int> rounds = 0;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        while (rounds < 2000) {
          File file;
          // Failure is expected while another thread holds the file, so the thread simply tries
          // again.
          if (file.Open(path, kReadWrite, kOpenAlways) != kNoError) continue;
          EXPECT_EQ(++holders, 1);
          ++rounds;
          // Counted down before the deletion, because as soon as the name is gone another thread
          // may create and hold a new file while this one is still open.
          --holders;
          EXPECT_EQ(DeleteFile(path), kNoError);
        }
      });
    }
  }
}

TEST_F(FileTest, ReadsAndWrites) {
  File file;
  ASSERT_EQ(file.Open(folder.Name("file"), kReadWrite, kCreateNew), kNoError);
  std::size_t count = 0;
  std::uint64_t position = 0;
  char buffer[16] = "";
  EXPECT_EQ(file.Write("0123456789", 10, &count), kNoError);
  EXPECT_EQ(count, 10u);
  // Writing at 12 leaves the position at 10 and a gap of zero bytes at 10 and 11. This is why the
  // seek by -4 ends at 6 and the read at 11 returns a zero byte before "xy".
  EXPECT_EQ(file.WriteAt(12, "xy", 2, &count), kNoError);
  EXPECT_EQ(file.Seek(-4, File::kCurrent, &position), kNoError);
  EXPECT_EQ(position, 6u);
  EXPECT_EQ(file.ReadAt(11, buffer, sizeof buffer, &count), kNoError);
  EXPECT_EQ(std::string_view(buffer, count), std::string_view("\0xy", 3));
  EXPECT_EQ(file.Read(buffer, 4, &count), kNoError);
  EXPECT_EQ(std::string_view(buffer, count), "6789");

  // Shrinking does not move the position, which stays at 10, beyond the new end. Reading there
  // gives no bytes and no error.
  EXPECT_EQ(file.SetSize(3), kNoError);
  EXPECT_EQ(file.Seek(0, File::kCurrent, &position), kNoError);
  EXPECT_EQ(position, 10u);
  EXPECT_EQ(file.Read(buffer, 4, &count), kNoError);
  EXPECT_EQ(count, 0u);
  std::uint64_t size = 0;
  EXPECT_EQ(file.GetSize(&size), kNoError);
  EXPECT_EQ(size, 3u);
  EXPECT_EQ(file.Flush(), kNoError);
}

TEST_F(FileTest, RefusesWhatTheFileIsNotOpenFor) {
  const std::u16string path = folder.Write("file", "abc");
  std::size_t count;
  char buffer[1];
  File file;
  ASSERT_EQ(file.Open(path, kAccessRead | kShareAll, kOpenExisting), kNoError);
  EXPECT_EQ(file.Write("x", 1, &count), kAccessDenied);
  EXPECT_EQ(file.SetSize(0), kAccessDenied);
  ASSERT_EQ(file.Open(path, kAccessWrite | kShareAll, kOpenExisting), kNoError);
  EXPECT_EQ(file.Read(buffer, 1, &count), kAccessDenied);
  EXPECT_EQ(file.Seek(-1, File::kBegin, nullptr), kInvalidParameter);
  // The largest 64-bit value does not fit the signed file offsets of the system and must be
  // refused rather than turn negative.
  EXPECT_EQ(file.SetSize(std::numeric_limits<std::uint64_t>::max()), kInvalidParameter);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(file.Read(buffer, 1, &count), kInvalidHandle);
  // Closing a closed file is no error, although reading from it is.
  EXPECT_EQ(file.Close(), kNoError);
}

// Classic POSIX record locks belong to the process, so two files opened by the same one would not
// exclude each other. Here they must.
TEST_F(FileTest, RangeLocksHoldBetweenFilesOfOneProcess) {
  const std::u16string path = folder.Write("file", "0123456789");
  constexpr std::uint32_t kAccess = kReadWrite | kShareAll;
  File a;
  File b;
  ASSERT_EQ(a.Open(path, kAccess, kOpenExisting), kNoError);
  ASSERT_EQ(b.Open(path, kAccess, kOpenExisting), kNoError);
  using enum File::Lock;
  EXPECT_EQ(a.LockRange(0, 5, kExclusive, false), kNoError);
  EXPECT_EQ(b.LockRange(4, 1, kShared, false), kLockViolation);
  // A length of 0 locks from byte 5 without an end. That is why the next request, at byte 1000000
  // of a ten-byte file, meets a lock.
  EXPECT_EQ(b.LockRange(5, 0, kExclusive, false), kNoError);
  EXPECT_EQ(a.LockRange(1'000'000, 1, kShared, false), kLockViolation);
  EXPECT_EQ(a.UnlockRange(0, 5), kNoError);
  // Byte 4 is free again after the unlock, and two shared locks on it get along.
  EXPECT_EQ(b.LockRange(4, 1, kShared, true), kNoError);
  EXPECT_EQ(a.LockRange(4, 1, kShared, true), kNoError);
}

// A plain open of a pipe for reading waits until somebody opens it for writing, which nobody does
// here.
TEST_F(FileTest, OpenNeverHangsOnAPipe) {
  ASSERT_EQ(mkfifo((folder.path() / "pipe").c_str(), 0600), 0);
  File file;
  EXPECT_EQ(file.Open(folder.Name("pipe"), kAccessRead | kShareAll, kOpenExisting), kNoError);
}

// An open waits for the end of a lease, and must not wait for the pipe that then stands there.
TEST_F(FileTest, OpenNeverHangsOnAPipeInPlaceOfALeasedFile) {
  const std::u16string path = folder.Write("file", "");
  const std::string name = folder.path() / "file";
  const std::string pipe = folder.path() / "pipe";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  const File holder(open(name.c_str(), O_RDONLY | O_CLOEXEC));
  // The system tells the holder with a signal, which must not end the test.
  fcntl(holder.descriptor(), F_SETSIG, SIGURG);
  std::atomic<bool> over = false;
  const std::jthread planter([&] {
    for (int i = 0; i < 5000; ++i) {
      fcntl(holder.descriptor(), F_SETLEASE, F_WRLCK);
      // The exchange swaps both names in one step, so the path exists throughout and is by turns
      // the leased file and the pipe. An open that waits for the lease and then tries again may
      // find either.
      renameat2(AT_FDCWD, name.c_str(), AT_FDCWD, pipe.c_str(), RENAME_EXCHANGE);
    }
    // Gives up the last lease, so that an open still waiting for it can go on.
    fcntl(holder.descriptor(), F_SETLEASE, F_UNLCK);
    over = true;
  });
  while (!over) {
    File file;
    EXPECT_EQ(file.Open(path, kAccessRead | kShareAll, kOpenExisting), kNoError);
  }
}

TEST_F(FileTest, CreatedFilesAreTheOwnersAlone) {
  File file;
  struct stat status;
  ASSERT_EQ(file.Open(folder.Name("file"), kReadWrite, kCreateNew), kNoError);
  fstat(file.descriptor(), &status);
  EXPECT_EQ(status.st_mode & 07777, 0600u);
  // The file is made without write permission, yet the open that creates it may ask for write
  // access.
  ASSERT_EQ(file.Open(folder.Name("constant"), kReadWrite, kCreateNew, kOptionReadOnly), kNoError);
  fstat(file.descriptor(), &status);
  EXPECT_EQ(status.st_mode & 07777, 0400u);
}

// For a link the attributes describe both the link and its target, and a link to nothing is still
// no error.
TEST_F(FileTest, FactsOfFilesFoldersAndLinks) {
  folder.Write("file", "12345");
  std::filesystem::create_directory(folder.path() / "folder");
  std::filesystem::create_symlink("file", folder.path() / "to_file");
  std::filesystem::create_symlink("folder", folder.path() / "to_folder");
  std::filesystem::create_symlink("absent", folder.path() / "to_nothing");
  constexpr struct {
    std::string_view name;
    std::uint32_t attributes;
  } kCases[] = {
      {"file", kAttributeNormal},
      {"folder", kAttributeDirectory},
      {"to_file", kAttributeReparsePoint},
      {"to_folder", kAttributeDirectory | kAttributeReparsePoint},
      {"to_nothing", kAttributeReparsePoint},
  };
  FileInformation information;
  for (const auto& [name, attributes] : kCases) {
    EXPECT_EQ(GetFileInformation(folder.Name(name), &information), kNoError);
    EXPECT_EQ(information.attributes, attributes) << name;
  }
  EXPECT_EQ(GetFileInformation(folder.Name("to_file"), &information), kNoError);
  // The size is that of the target, five bytes. The link itself would have four, the length of
  // "file".
  EXPECT_EQ(information.size, 5u);
  EXPECT_NEAR(static_cast<double>(information.last_write_time), static_cast<double>(SystemTicks()),
              60.0 * kTicksPerSecond);
}

TEST_F(FileTest, SetsTimesAndReadOnly) {
  const std::u16string path = folder.Write("file", "");
  // The odd last digit shows whether times survive to the single tick.
  constexpr std::uint64_t kMoment = 132'000'000'000'000'001;
  FileInformation information;
  EXPECT_EQ(SetFileTimes(path, {.last_write_time = kMoment}), kNoError);
  // Sets one time and leaves the other out. The write time set before must remain, as the check
  // below demands.
  EXPECT_EQ(SetFileTimes(path, {.last_access_time = kMoment + 1}), kNoError);
  EXPECT_EQ(SetReadOnly(path, true), kNoError);
  EXPECT_EQ(GetFileInformation(path, &information), kNoError);
  EXPECT_EQ(information.last_write_time, kMoment);
  EXPECT_EQ(information.last_access_time, kMoment + 1);
  EXPECT_EQ(information.attributes, kAttributeReadOnly);

  EXPECT_EQ(SetReadOnly(path, false), kNoError);
  File file;
  ASSERT_EQ(file.Open(path, kReadWrite, kOpenExisting), kNoError);
  EXPECT_EQ(file.SetTimes({.last_write_time = 1}), kNoError);
  EXPECT_EQ(SetFileTimes(folder.Name("absent"), {.last_write_time = 1}), kFileNotFound);
  EXPECT_EQ(SetReadOnly(folder.Name("absent"), true), kFileNotFound);
}

TEST_F(FileTest, RenameKeepsOrReplaces) {
  const std::u16string from = folder.Write("new", "new");
  const std::u16string to = folder.Write("old", "old");
  EXPECT_EQ(RenameFile(from, to, Existing::kKeep), kAlreadyExists);
  EXPECT_EQ(folder.Read("old"), "old");
  EXPECT_EQ(RenameFile(from, to, Existing::kReplace), kNoError);
  EXPECT_EQ(folder.Read("old"), "new");
  EXPECT_EQ(RenameFile(from, to, Existing::kReplace), kFileNotFound);
  EXPECT_EQ(RenameFile(to, folder.Name("absent/x"), Existing::kReplace), kPathNotFound);
  // The first name became free through the earlier rename, so keeping what exists does not stand
  // in the way.
  EXPECT_EQ(RenameFile(to, from, Existing::kKeep), kNoError);
  EXPECT_EQ(folder.Read("new"), "new");
}

TEST_F(FileTest, DeletesFilesButNoFolders) {
  const std::u16string path = folder.Write("file", "");
  EXPECT_EQ(DeleteFile(path), kNoError);
  EXPECT_EQ(DeleteFile(path), kFileNotFound);
  EXPECT_EQ(DeleteFile(folder.Name(".")), kAccessDenied);
}

TEST_F(FileTest, FoldersAndTheirEntries) {
  const std::u16string path = folder.Name("dir");
  EXPECT_EQ(CreateDirectory(folder.Name("absent/dir")), kPathNotFound);
  EXPECT_EQ(CreateDirectory(path), kNoError);
  EXPECT_EQ(CreateDirectory(path), kAlreadyExists);
  // A backslash is an ordinary character in a Linux name but a separator in Windows paths. The
  // reader therefore reports it as the unit DC5C, which is DC00 plus the character's code 5C.
  folder.Write("dir/a\\b", "four");

  DirectoryReader reader;
  // The system lists entries in no fixed order, so they are collected in a set.
  std::set<std::u16string> names;
  ASSERT_EQ(reader.Open(path), kNoError);
  std::u16string name;
  for (bool more = true; reader.Next(&name, &more) == kNoError && more;) {
    names.insert(name);
    FileInformation information;
    EXPECT_EQ(reader.GetInformation(&information), kNoError);
    // Of the three names only the file's has three units, and only the file has four bytes. This
    // ties each set of facts to the right entry.
    EXPECT_EQ(information.size == 4, name.size() == 3);
  }
  // The literal is split because a "b" right after the escape would be read as another hex digit.
  EXPECT_EQ(names, (std::set<std::u16string>{u".", u"..",
                                             u"a\xDC5C"
                                             u"b"}));

  // The name given out by the reader must also lead back to the file when it is used in a path.
  EXPECT_EQ(DeleteFile(path + u"/a\xDC5C"
                              u"b"),
            kNoError);
  EXPECT_EQ(reader.Open(path + u"/absent"), kFileNotFound);
}

}  // namespace
}  // namespace oxu::platform
