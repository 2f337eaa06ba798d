// The services of the system that take no more than a case or two each.
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <ctime>
#include <filesystem>

#include <gtest/gtest.h>

#include "platform/errors/unrecoverable_error.h"
#include "platform/files/file.h"
#include "platform/memory/control_group.h"
#include "platform/memory/random.h"
#include "platform/process/call_stack.h"
#include "platform/process/clock.h"
#include "platform/process/forks.h"
#include "platform/process/identity.h"
#include "platform/process/os_info.h"
#include "platform/process/shared_library.h"
#include "platform/threads/thread.h"
#include "support/temporary_folder.h"

namespace oxu::platform {
namespace {

TEST(Clock, SystemTicksCountFrom1601) {
  // The 11,644,473,600 seconds from 1601 to 1970 in ticks of 100 nanoseconds. A clock that counted
  // from 1970 would make the unsigned difference wrap around and fail the upper bound.
  constexpr std::uint64_t kUnixEpoch = 116'444'736'000'000'000;
  const auto before = static_cast<std::uint64_t>(time(nullptr));
  const std::uint64_t seconds = (SystemTicks() - kUnixEpoch) / kTicksPerSecond;
  EXPECT_GE(seconds, before);
  EXPECT_LE(seconds, before + 10);
}

TEST(Clock, ZoneOffsetFollowsTheRulesOfTheDay) {
  LocalZoneOffset(0);  // reads the zone
  // The text is copied because setenv may invalidate the pointer, which later serves only to tell
  // whether the variable was set.
  const char* const former = getenv("TZ");
  const std::string saved = former ? former : "";
  // POSIX counts hours west of Greenwich as positive, so STD3 is UTC-3, and DST without a number
  // is one hour ahead of it, UTC-2. January falls into this summer and July does not.
  setenv("TZ", "STD3DST,M10.3.0/0,M2.3.0/0", 1);  // summer from October to February
  tzset();
  constexpr std::int64_t kJanuary = 1'547'553'600;
  constexpr std::int64_t kJuly = 1'563'192'000;
  EXPECT_EQ(LocalZoneOffset(kJanuary).seconds, -2 * 3600);
  EXPECT_TRUE(LocalZoneOffset(kJanuary).daylight);
  EXPECT_EQ(LocalZoneOffset(kJuly).seconds, -3 * 3600);
  EXPECT_FALSE(LocalZoneOffset(kJuly).daylight);
  former ? setenv("TZ", saved.c_str(), 1) : unsetenv("TZ");
  tzset();
}

// A host's own handler, from before the zone is used first.
[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, [] {
  alarm(10);
  ReadTimeZone();
  alarm(0);
});

// Forks while another thread keeps reading the zone. Only the forking thread exists in the child,
// so a lock that the reader held at that moment would never be released there.
TEST(Clock, AForkedProcessCanReadTheZone) {
  std::atomic<bool> ends = false;
  Thread thread;
  const auto read_on = [&] {
    while (!ends) ReadTimeZone();
  };
  ASSERT_EQ(thread.Start(read_on), kNoError);
  int status = 0;
  for (int i = 0; i < 100 && status == 0; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // A child that hangs is killed by the alarm, which makes its status nonzero and ends the
      // loop.
      alarm(10);
      ReadTimeZone();
      _exit(0);
    }
    waitpid(child, &status, 0);
  }
  ends = true;
  thread.Join();
  EXPECT_EQ(status, 0);
}

TEST(OwnLock, AForkedProcessLetsGoOfTheFileAndLeavesItsOwnAlone) {
  const TemporaryFolder folder;
  const auto open_alone = [path = folder.Name("file")](File* file) {
    return file->Open(path, kAccessRead | kAccessWrite, kOpenAlways);
  };
  File file;
  ASSERT_EQ(open_alone(&file), kNoError);
  const int number = file.descriptor();
  OwnLock lock = MakeOwnLock(&file);
  const pid_t child = fork();
  if (child == 0) {
    // The fork alone must have closed the file in the child, both in the object and as a
    // descriptor. The exit codes tell which step failed.
    if (file.is_open() || fcntl(number, F_GETFL) >= 0) _exit(1);
    int ends[2];
    closefrom(3);
    // Gives the file's old number to a pipe of the child's own. Neither resetting the lock nor
    // another fork may close it now, which the grandchild checks by writing one byte to it.
    if (pipe(ends) != 0 || dup2(ends[1], number) != number) _exit(2);
    lock.reset();
    const pid_t own_child = fork();
    if (own_child == 0) _exit(write(number, "", 1) == 1 ? 0 : 3);
    int status = -1;
    waitpid(own_child, &status, 0);
    _exit(WEXITSTATUS(status));
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  File other;
  // The child has let go of its side, but the parent must still hold the lock.
  EXPECT_EQ(open_alone(&other), kSharingViolation);
  // The copy shares the open file and outlives Close below. Opening again can succeed only if
  // resetting the lock releases it without waiting for the last descriptor to close.
  const File copy(dup(number));  // as a child has it that has only just begun
  lock.reset();
  (void)file.Close();
  EXPECT_EQ(open_alone(&other), kNoError);
}

TEST(ControlGroup, LimitsTheMemoryOfThoseBelowIt) {
  constexpr std::uint64_t kNone = ~std::uint64_t{0};
  // Each case describes a made-up system: the text of the cgroup file, the mount and the limit
  // files below it. The smallest limit on the way from the group up to the mount counts, so in
  // "above" 500 beats the group's own 700, while the 1 of the sibling "c" is ignored.
  const struct {
    const char* what;
    const char* groups;
    const char* mount;  // its root and, behind the point, type and options
    const char* type;
    std::vector<std::pair<const char*, const char*>> limits;
    std::uint64_t least;
  } kCases[] = {
      {"none", "0::/a\n", "/", "cgroup2 cgroup2 rw", {{"a/memory.max", "max\n"}}, kNone},
      {"own", "0::/a/b\n", "/", "cgroup2 cgroup2 rw", {{"a/b/memory.max", "700\n"}}, 700},
      {"above",
       "0::/a/b\n",
       "/",
       "cgroup2 cgroup2 rw",
       {{"a/b/memory.max", "700\n"}, {"a/memory.max", "500\n"}, {"c/memory.max", "1\n"}},
       500},
      {"high",
       "0::/a\n",
       "/",
       "cgroup2 cgroup2 rw",
       {{"a/memory.max", "700\n"}, {"a/memory.high", "600\n"}},
       600},
      {"in a container", "0::/\n", "/", "cgroup2 cgroup2 rw", {{"memory.max", "700\n"}}, 700},
      {"first version",
       "5:cpu:/c\n4:pids,memory:/a\n0::/\n",
       "/",
       "cgroup cgroup rw,pids,memory",
       {{"a/memory.limit_in_bytes", "700\n"}, {"c/memory.limit_in_bytes", "1\n"}},
       700},
      {"first version in a container",
       "4:memory:/docker/x/a\n",
       "/docker/x",
       "cgroup cgroup rw,memory",
       {{"a/memory.limit_in_bytes", "700\n"}},
       700},
      {"another controller",
       "5:cpu:/a\n",
       "/",
       "cgroup cgroup rw,cpu",
       {{"a/memory.limit_in_bytes", "1\n"}},
       kNone},
  };
  for (const auto& group : kCases) {
    const TemporaryFolder folder;
    const std::filesystem::path top = folder.path() / "top";
    for (const auto& [name, limit] : group.limits) {
      create_directories((top / name).parent_path());
      folder.Write("top/" + std::string(name), limit);
    }
    folder.Write("cgroup", group.groups);
    // The first mount is an ordinary disk that has to be passed over. The second one's root is
    // taken off the group's path: /docker/x/a under the root /docker/x leaves "a" below the mount
    // point.
    folder.Write("mountinfo", "22 1 8:1 / / rw - ext4 /dev/sda1 rw\n32 22 0:29 " +
                                  std::string(group.mount) + " " + top.string() +
                                  " rw,relatime shared:9 - " + group.type + "\n");
    EXPECT_EQ(GetGroupMemory(folder.path()), group.least) << group.what;
  }
  // Files that cannot be read count as no limit.
  EXPECT_EQ(GetGroupMemory("/nowhere"), kNone);
}

TEST(SharedLibrary, TellsWhyALibraryCannotBeLoaded) {
  const TemporaryFolder folder;
  SharedLibrary library;
  std::string reason;
  EXPECT_EQ(library.Open(u"libabsent_for_sure.so", &reason), kModuleNotFound);
  EXPECT_NE(reason.find("libabsent_for_sure.so"), reason.npos);
  EXPECT_EQ(library.Open(u"", &reason), kModuleNotFound);
  EXPECT_EQ(library.Open(folder.Write("text.so", "no library")), kBadImageFormat);
  // Starts like an ELF file and continues with rubbish, so it gets past a look at the first four
  // bytes but still has to be reported as a bad image.
  EXPECT_EQ(library.Open(folder.Write("other.so",
                                      "\x7F"
                                      "ELF" +
                                          std::string(100, '\1'))),
            kBadImageFormat);
  EXPECT_FALSE(library.is_open());
  // To dlsym in glibc a null handle means all that is loaded, where "cos" might well be found, so
  // a closed library must not pass its handle on.
  EXPECT_EQ(library.Symbol("cos"), nullptr);

  ASSERT_EQ(library.Open(u"libm.so.6"), kNoError);
  EXPECT_NE(library.Symbol("cos"), nullptr);
  EXPECT_EQ(library.Symbol("absent_for_sure"), nullptr);
}

TEST(FindLibraryOf, TellsLibraryAndProgramByAnAddress) {
  const auto loaded = [](const char* name) {
    // RTLD_NOLOAD gives the handle only of what is loaded already. The reference is returned at
    // once, and the handle serves just for comparison; a null name stands for the program itself.
    void* const handle = dlopen(name, RTLD_LAZY | RTLD_NOLOAD);
    if (handle) dlclose(handle);
    return handle;
  };
  void* found = nullptr;
  EXPECT_EQ(FindLibraryOf(dlsym(RTLD_DEFAULT, "getpid"), &found), kNoError);
  EXPECT_EQ(found, loaded("libc.so.6"));

  static const int here = 0;
  EXPECT_EQ(FindLibraryOf(&here, &found), kNoError);
  EXPECT_EQ(found, loaded(nullptr));

  // The stack belongs to no loaded module.
  int on_the_stack = 0;
  EXPECT_EQ(FindLibraryOf(&on_the_stack, &found), kModuleNotFound);
}

TEST(CallStack, BeginsWithTheCallerAndNamesItsModule) {
  std::array<std::uint64_t, 4> all{};
  std::array<std::uint64_t, 3> callers{};
  // Both captures start in this function but on different lines, so their first frames differ. The
  // second skips that frame, and its three must equal frames 1 to 3 of the first.
  EXPECT_EQ(CaptureCallStack(all), 4u);
  EXPECT_EQ(CaptureCallStack(callers, 1), 3u);
  EXPECT_TRUE(std::equal(callers.begin(), callers.end(), all.begin() + 1));

  ModuleRecord module;
  ASSERT_TRUE(FindModule(all[0], &module));
  EXPECT_EQ(module.name, "platform_test");
  EXPECT_GE(all[0], module.base);
  // Subtracting is valid after the check before it and avoids an overflow of base plus size.
  EXPECT_LT(all[0] - module.base, module.size);
  EXPECT_FALSE(FindModule(1, &module));
}

TEST(CallStack, BuildIdIsTheOneThatToolsShow) {
  static const int here = 0;
  ModuleRecord module;
  ASSERT_TRUE(FindModule(reinterpret_cast<std::uint64_t>(&here), &module));
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string command = "readelf -n '" + program + "'";
  FILE* const output = popen(command.c_str(), "r");
  std::string text(10'000, '\0');
  text.resize(fread(text.data(), 1, text.size(), output));
  pclose(output);
  // The tool prints the id in lower case, while the record has it in upper case.
  std::transform(text.begin(), text.end(), text.begin(), toupper);
  // Guards the search below, which an empty id would pass by finding any line break. The break
  // after the id shows that its end is not cut off.
  ASSERT_GE(module.id.size(), 16u);
  EXPECT_NE(text.find(module.id + "\n"), text.npos);
}

TEST(Random, FillsEveryByte) {
  std::array<unsigned char, 1000> bytes{};
  std::array<bool, 1000> changed{};
  // A random byte is zero once in 256 times, so one round would leave about 4 of the 1000
  // unchanged. After ten rounds a byte that is still zero was almost certainly never filled.
  for (int round = 0; round < 10; ++round) {
    RandomBytes(bytes.data(), bytes.size());
    for (std::size_t i = 0; i < bytes.size(); ++i) changed[i] = changed[i] || bytes[i] != 0;
  }
  EXPECT_TRUE(std::all_of(changed.begin(), changed.end(), [](bool is) { return is; }));
  SecureWipe(bytes.data(), bytes.size());
  EXPECT_EQ(std::count(bytes.begin(), bytes.end(), 0), 1000);
}

TEST(OsInfo, NamesSystemAndKernel) {
  EXPECT_FALSE(GetOsInfo().name.empty());
  EXPECT_FALSE(GetOsInfo().kernel.empty());
}

TEST(UnrecoverableError, EndsTheProcessUnlessTheHookObjects) {
  // Runs in a process of its own and matches what that one prints before it dies.
  EXPECT_DEATH(SignalUnrecoverableError(0x42849FD0, "the end"), "0x42849fd0: the end");
  // With a hook that returns true the call comes back. The former hook is restored because the
  // setting outlives this test.
  const auto former = SetUnrecoverableErrorHook([](std::uint32_t, const char*) { return true; });
  SignalUnrecoverableError(1, "not yet");
  SetUnrecoverableErrorHook(former);
}

// Needs root, as only root can take on another user's identity. TearDown reverts even after a test
// that stopped early, and it also runs after a skip, so reverting must succeed when nobody was
// impersonated.
class ImpersonationTest : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "Only root can act for others";
    // Lets others enter the folder, so that a later denial comes from the mode of the file itself.
    chmod(folder.path().c_str(), 0755);
  }
  void TearDown() override { EXPECT_EQ(RevertToProcess(), kNoError); }

  Error OpenSecret() const {
    File file;
    return file.Open(secret, kAccessRead | kShareAll, kOpenExisting);
  }

  static constexpr uid_t kNobody = 65534;
  const UserIdentity nobody{kNobody, kNobody, {kNobody}};
  TemporaryFolder folder;
  // Uses the folder, which therefore has to be declared first.
  const std::u16string secret = folder.Write("secret", "");
};

TEST_F(ImpersonationTest, BindsTheThreadAndNoOther) {
  chmod((folder.path() / "secret").c_str(), 0600);
  ASSERT_EQ(ImpersonateUser(nobody), kNoError);
  EXPECT_EQ(ImpersonatedUser(), nobody);
  EXPECT_EQ(OpenSecret(), kAccessDenied);
  {
    const ActAsProcess scope;
    EXPECT_FALSE(ImpersonatedUser());
    EXPECT_EQ(OpenSecret(), kNoError);
  }
  EXPECT_EQ(OpenSecret(), kAccessDenied);

  Thread thread;
  // Linux gives a new thread the credentials of the one that creates it, here the impersonated
  // ones, so this passes only if the thread gets the process's own back.
  ASSERT_EQ(thread.Start([&] { EXPECT_EQ(OpenSecret(), kNoError); }), kNoError);
  thread.Join();
  EXPECT_EQ(OpenSecret(), kAccessDenied);

  EXPECT_EQ(RevertToProcess(), kNoError);
  EXPECT_EQ(OpenSecret(), kNoError);

  // A host may have ways of its own.
  setfsuid(kNobody);
  {
    // The identity was changed here without ImpersonateUser. The scope still has to lift it and,
    // at its end, put back just what it found.
    const ActAsProcess scope;
    EXPECT_EQ(OpenSecret(), kNoError);
  }
  EXPECT_EQ(OpenSecret(), kAccessDenied);
  setfsuid(geteuid());

  // What the process gives up meanwhile, no thread gets back.
  {
    const ActAsProcess scope;
    // This applies to all threads of the process. The end of the scope must not restore the root
    // rights that it found at its start.
    ASSERT_EQ(seteuid(kNobody), 0);
  }
  EXPECT_EQ(OpenSecret(), kAccessDenied);
  // Possible because the real user id is still root's.
  EXPECT_EQ(seteuid(0), 0);
}

}  // namespace
}  // namespace oxu::platform
