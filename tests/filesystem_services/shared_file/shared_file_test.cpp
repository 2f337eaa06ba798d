#include <oxu/filesystem_services/shared_file.h>

#include <dlfcn.h>
#include <fcntl.h>
#include <grp.h>
#include <sys/inotify.h>
#include <sys/xattr.h>

#include <array>
#include <cstring>
#include <fstream>
#include <functional>
#include <semaphore>
#include <thread>

#include "filesystem_services/shared_file/accessor_factory.h"
#include "filesystem_services/shared_file/shared_file_path.h"
#include "oxu/runtime/file/file.h"
#include "support/pool_fixture.h"
#include "support/processes.h"
#include "support/small_disk.h"
#include "support/temporary_folder.h"

namespace {

// Then who looks for a folder there has to wait.
std::atomic<bool> server_is_dead = false;

}  // namespace

extern "C" int inotify_add_watch(int queue, const char* path, std::uint32_t mask) noexcept {
  static const auto add =
      reinterpret_cast<decltype(&inotify_add_watch)>(dlsym(RTLD_NEXT, "inotify_add_watch"));
  server_is_dead.wait(true);
  return add(queue, path, mask);
}

namespace oxu {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

std::string Stored(char version, std::string_view payload) {
  return std::string("\1\0\0\10\0\0\0", 7) + version + std::string(payload);
}

struct State {
  result_t result;
  std::string payload = {};
  std::uint32_t version = 0;
  bool operator==(const State&) const = default;
};

State Read(ISharedFileAccessor& file) {
  vector_t<std::uint8_t> payload;
  std::uint32_t version = 0;
  const result_t result = file.Read(&payload, &version);
  return {result, {payload.begin(), payload.end()}, version};
}

result_t Write(ISharedFileAccessor& file, std::string_view payload, std::uint32_t version) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(payload.data());
  return file.Write({bytes, bytes + payload.size()}, version);
}

struct Subscriber : Implements<ISharedFileSubscriber> {
  result_t OnSharedFileChanged(ISharedFileAccessor* accessor) override {
    const result_t result = action ? action(accessor) : sOk;
    ++calls;
    return result;
  }
  void Await(int count) const {
    WaitFor([&] { return calls >= count; });
  }
  std::function<result_t(ISharedFileAccessor*)> action;
  std::atomic<int> calls{0};
};

class SharedFileTest : public ThreadPoolTest {
 protected:
  SharedFileTest() {
    Object<SharedFileAccessorFactory>::CreateInstance(services_.locator.get(), factory_);
    file_ = Open("p");
  }

  ObjectPtr<ISharedFileAccessor> Open(const std::string& name, std::uint32_t threshold = 0) {
    ObjectPtr<ISharedFileAccessor> file;
    EXPECT_EQ(factory_->CreateAccessor(wstring_t(folder_.Name(name)), &threshold, file.Ref()), sOk);
    return file;
  }
  filesystem::File Hold(const char* name) {
    filesystem::File file;
    EXPECT_EQ(file.Open(folder_.Name(name), platform::kAccessWrite, platform::kOpenAlways), sOk);
    return file;
  }
  fs::path Path(const std::string& name) const { return folder_.path() / name; }
  void EndWrite(const std::string& name) const {
    folder_.Write(name + ".new", "");
    fs::remove(Path(name + ".new"));
  }

  TemporaryFolder folder_;
  ObjectPtr<SharedFileAccessorFactory> factory_;
  ObjectPtr<ISharedFileAccessor> file_;
};

TEST(SharedFilePath, IsNormalizedBelowItsRoot) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"/a//b/./c/../d", u"/a/b/d"},  {u"/../a", u"/a"},
      {u"../a/../../b", u"..\\..\\b"}, {u"a/..", u"."},
      {u"C:\\a/..\\b", u"C:\\b"},      {u"\\\\host\\share\\..\\a", u"\\\\host\\share\\a"}};
  for (const auto& [path, normal] : cases) EXPECT_TRUE(NormalizePath(path) == normal);
  EXPECT_TRUE(DirectoryOf(u"/p") == u"/" && DirectoryOf(u"/a/p") == u"/a");
}

TEST_F(SharedFileTest, NeedsARealFolder) {
  fs::create_directory_symlink(".", Path("link"));
  const std::uint32_t threshold = 0;
  for (const std::u16string& path : {{}, folder_.Name("none/p"), folder_.Name("link/p")}) {
    EXPECT_EQ(factory_->CreateAccessor(wstring_t(path), &threshold, file_.Ref()), ePathNotFound);
  }
}

TEST_F(SharedFileTest, CountsVersionsAndKeepsTheLastAsBackup) {
  EXPECT_EQ(Read(*file_), State{ePathNotFound});
  EXPECT_EQ(Write(*file_, "hello", 7), sOk);
  EXPECT_EQ(folder_.Read("p"), Stored(1, "hello"));
  EXPECT_FALSE(fs::exists(Path("p.bak")));

  fs::permissions(Path("p"), fs::perms(0664));
  EXPECT_EQ(Write(*file_, "again", 1), sOk);
  EXPECT_EQ(Write(*file_, "late", 1), eInvalidVersion);
  EXPECT_EQ(Read(*file_), (State{sOk, "again", 2}));
  EXPECT_EQ(folder_.Read("p.bak"), Stored(1, "hello"));
  for (auto name : {"p", "p.bak"}) EXPECT_EQ(fs::status(Path(name)).permissions(), fs::perms(0664));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder_.path()), {}), 2);
}

TEST_F(SharedFileTest, KeepsEverybodysRightsWhoeverWrites) {
  using namespace std::string_literals;
  constexpr char kName[] = "system.posix_acl_access";
  // The owner and user 77 may write, all others nothing.
  const std::string list =
      "\2\0\0\0\1\0\6\0\377\377\377\377\2\0\6\0\115\0\0\0\4\0\0\0\377\377\377\377"
      "\20\0\6\0\377\377\377\377\40\0\0\0\377\377\377\377"s;
  ASSERT_EQ(Write(*file_, "one", 0), sOk);
  if (setxattr(Path("p").c_str(), kName, list.data(), list.size(), 0) != 0) {
    GTEST_SKIP() << "Takes a file system with access lists";
  }
  ASSERT_EQ(Write(*file_, "two", 1), sOk);
  for (const char* name : {"p", "p.bak"}) {
    std::string kept(list.size(), '\0');
    getxattr(Path(name).c_str(), kName, kept.data(), kept.size());
    EXPECT_EQ(kept, list) << name;
  }

  if (chown(Path("p").c_str(), 76, 76) != 0) GTEST_SKIP() << "Takes root";
  fs::permissions(folder_.path(), fs::perms::all);
  const auto write_as = [&](uid_t user, std::uint32_t version) {
    return ChildProcess([&](auto report) {
             if (setgroups(0, nullptr) != 0 || setgid(user) != 0 || setuid(user) != 0)
               report(eUnexpected);
             report(Write(*file_, "more", version));
           })
        .result();
  };
  EXPECT_EQ(write_as(77, 2), sOk);
  EXPECT_EQ(write_as(78, 3), eAccessDenied);
  EXPECT_EQ(write_as(76, 3), sOk);
  EXPECT_EQ(write_as(77, 4), sOk);
}

TEST_F(SharedFileTest, ReadersPassALivingWriterAndWritersDont) {
  folder_.Write("p", Stored(2, "new"));
  folder_.Write("p.bak", Stored(1, "old"));
  const filesystem::File lock = Hold("p.new");
  EXPECT_EQ(Write(*file_, "x", 2), eLocked);
  // Whoever may read the files can lock them too.
  const filesystem::File data = Hold("p"), backup = Hold("p.bak");
  EXPECT_EQ(Read(*file_), (State{sOk, "new", 2}));
}

TEST_F(SharedFileTest, RespectsAYoungLockThatNobodyHolds) {
  const auto patient = Open("p", 60'000);
  // Another machine's clock may be a little ahead.
  for (const auto& [age, result] :
       {std::pair{0s, eLocked}, {-30s, eLocked}, {120s, sOk}, {-120s, sOk}}) {
    folder_.Write("p.new", "");
    fs::last_write_time(Path("p.new"), fs::file_time_type::clock::now() - age);
    EXPECT_EQ(Write(*patient, "x", 1), result) << age.count();
    fs::remove(Path("p"));
  }
}

TEST_F(SharedFileTest, RepairsByWhatTheFilesHold) {
  const std::string one = Stored(1, "one"), two = Stored(2, "two"), none = "-";
  const struct {
    std::string file, backup;
    bool lock, backup_newer;
    State expected;
    bool backup_stays;
  } cases[] = {
      {"damaged!!", one, false, false, {sOk, "one", 1}, true},
      {"damaged!!", "bad", false, false, {ePathNotFound}, false},
      {"", none, false, false, {ePathNotFound}, false},
      {two, one, true, false, {sOk, "two", 2}, false},
      {two, one, true, true, {sOk, "two", 2}, false},
      {Stored(1, "o"), one, true, true, {sOk, "one", 1}, false},
      {"", one, true, false, {sOk, "one", 1}, false},
      {two, "", true, true, {sOk, "two", 2}, false},
      {two, none, true, false, {sOk, "two", 2}, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    folder_.Write("p", c.file);
    folder_.Write("p.bak", c.backup);
    fs::last_write_time(Path("p.bak"),
                        fs::last_write_time(Path("p")) + (c.backup_newer ? 1s : -1s));
    if (c.backup == none) fs::remove(Path("p.bak"));
    if (c.lock) folder_.Write("p.new", "");
    EXPECT_EQ(Read(*file_), c.expected);
    EXPECT_EQ(fs::exists(Path("p")), c.expected.result == sOk);
    EXPECT_EQ(fs::exists(Path("p.bak")), c.backup_stays);
    EXPECT_FALSE(fs::exists(Path("p.new")));
  }
}

TEST_F(SharedFileTest, AWriteOverDamageSparesTheBackup) {
  folder_.Write("p.bak", Stored(4, "good"));
  folder_.Write("p", "damaged!!");
  EXPECT_EQ(Write(*file_, "x", 4), eUnspecified);
  folder_.Write("p", "");
  EXPECT_EQ(Write(*file_, "x", 3), eInvalidVersion);
  EXPECT_EQ(Write(*file_, "x", 4), sOk);
  EXPECT_EQ(folder_.Read("p.bak"), Stored(4, "good"));
}

TEST_F(SharedFileTest, RefusesLinks) {
  folder_.Write("victim", Stored(1, "secret"));
  folder_.Write("p.bak", Stored(1, "old"));
  fs::create_symlink("victim", Path("p"));
  fs::create_hard_link(Path("victim"), Path("q"));
  fs::create_directory(Path("real"));
  fs::create_directory_symlink(".", Path("link"));
  for (const char* name : {"p", "q", "link/real/p"}) {
    EXPECT_EQ(Write(*Open(name), "x", 1), eAccessDenied) << name;
    EXPECT_FALSE(fs::exists(Path(name).concat(".new")));
  }
  EXPECT_EQ(Read(*file_), State{eAccessDenied});
  EXPECT_EQ(folder_.Read("victim"), Stored(1, "secret"));
}

// As by a user who owns a folder on the way.
TEST_F(SharedFileTest, WritesNowhereElseWhileAFolderIsExchanged) {
  for (const char* folder : {"dir", "victim"}) fs::create_directory(Path(folder));
  fs::create_directory_symlink("victim", Path("link"));
  for (const char* suffix : {"", ".bak", ".new"}) {
    folder_.Write("victim/p" + std::string(suffix), Stored(1, "victim"));
  }
  const auto file = Open("dir/p");
  std::jthread exchange([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      renameat2(AT_FDCWD, Path("dir").c_str(), AT_FDCWD, Path("link").c_str(), RENAME_EXCHANGE);
    }
  });
  for (int i = 0, written = 0; written < 100; ++i) {
    const State state = Read(*file);
    written += Write(*file, "ours", state.version) == sOk;
  }
  exchange.request_stop();
  exchange.join();
  for (const char* suffix : {"", ".bak", ".new"}) {
    EXPECT_EQ(folder_.Read("victim/p" + std::string(suffix)), Stored(1, "victim")) << suffix;
  }
}

TEST_F(SharedFileTest, AFullDiskLosesNothing) {
  const SmallDisk disk(folder_.path());
  if (!disk.mounted()) GTEST_SKIP() << "Takes the right to mount";
  ASSERT_EQ(Write(*file_, "good", 0), sOk);
  EXPECT_EQ(Write(*file_, std::string(2 << 20, 'x'), 1), eOutOfSpace);
  disk.Fill();
  EXPECT_EQ(Write(*file_, "x", 1), eOutOfSpace);
  EXPECT_EQ(Read(*file_), (State{sOk, "good", 1}));
  disk.Free();
  EXPECT_EQ(Write(*file_, "x", 1), sOk);
}

TEST_F(SharedFileTest, KilledRivalsLoseNothing) {
  constexpr int kWriters = 3;
  using Counts = std::array<int, kWriters>;
  struct Journal {
    std::atomic<int> begun[kWriters], written[kWriters], unreadable;
  };
  KilledProcesses<Journal> processes;
  Journal& journal = processes.journal();
  // Each writer has a count of its own; the rest makes the size differ.
  const auto read = [&](Counts& counts, std::uint32_t& version) {
    const State state = Read(*file_);
    version = state.version;
    if (state.result == sOk) std::memcpy(&counts, state.payload.data(), sizeof counts);
    return state.result;
  };
  EXPECT_GT(processes.Run(kWriters,
                          [&](int writer) {
                            for (;;) {
                              Counts counts{};
                              std::uint32_t version;
                              const result_t result = read(counts, version);
                              const bool usable = result == sOk || result == ePathNotFound;
                              journal.unreadable += !usable && result != eLocked;
                              const int next = ++counts[writer];
                              if (!usable) continue;
                              std::string payload(sizeof counts + next % 7 * 9'000, 'x');
                              std::memcpy(payload.data(), &counts, sizeof counts);
                              journal.begun[writer] = next;
                              if (Write(*file_, payload, version) == sOk) {
                                journal.written[writer] = next;
                              } else {
                                usleep(100);
                              }
                            }
                          }),
            0);
  Counts counts{};
  std::uint32_t version;
  int written = 0;
  ASSERT_EQ(read(counts, version), sOk);
  for (int writer = 0; writer < kWriters; ++writer) {
    written += journal.written[writer];
    EXPECT_GE(counts[writer], journal.written[writer]);
    EXPECT_LE(counts[writer], journal.begun[writer]);
  }
  EXPECT_GT(written, 0);
  EXPECT_EQ(journal.unreadable, 0);
  EXPECT_EQ(Write(*file_, "", version), sOk);
}

TEST_F(SharedFileTest, NoChangeIsLostAmongRivals) {
  ASSERT_EQ(Write(*file_, "", 0), sOk);
  std::vector<std::jthread> rivals;
  for (int i = 0; i < 4; ++i) {
    rivals.emplace_back([&] {
      for (int added = 0; added < 15;) {
        const State state = Read(*file_);
        ASSERT_EQ(state.result, sOk);
        const result_t result = Write(*file_, state.payload + 'x', state.version);
        ASSERT_TRUE(result == sOk || result == eLocked || result == eInvalidVersion) << result;
        result == sOk ? void(++added) : platform::SleepFor(1);
      }
    });
  }
  rivals.clear();
  EXPECT_EQ(Read(*file_), (State{sOk, std::string(60, 'x'), 61}));
}

TEST_F(SharedFileTest, TellsOfEndedWritesInAnyNumberOfFolders) {
  const auto others = MakeObject<Subscriber>(), own = MakeObject<Subscriber>();
  others->action = [](auto) { return eUnexpected; };
  for (int i = 0; i < 100; ++i) {
    fs::create_directory(Path(std::to_string(i)));
    ASSERT_EQ(Open(std::to_string(i) + "/p")->Subscribe(others.get()), sOk);
  }
  EXPECT_EQ(file_->Unsubscribe(own.get()), eNotFound);
  for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(file_->Subscribe(own.get()), sOk);

  folder_.Write("99/p", "no write of an accessor");
  EndWrite("99/P");
  EndWrite("99/p");
  EXPECT_EQ(Write(*file_, "x", 0), sOk);
  own->Await(1);
  EXPECT_EQ(others->calls, 1);
  EXPECT_TRUE(services_.tracer->Contains("Notification failed with error: 0x80000040"));

  EXPECT_EQ(file_->Unsubscribe(own.get()), sOk);
  EXPECT_EQ(file_->Unsubscribe(own.get()), eNotFound);
  EndWrite("p");
  EndWrite("0/p");
  others->Await(2);
  EXPECT_EQ(own->calls, 1);
}

TEST_F(SharedFileTest, TellsEverybodyWhenNoticesWereLost) {
  int room = 0;
  std::ifstream("/proc/sys/fs/inotify/max_queued_events") >> room;
  if (room == 0 || room > 100'000) GTEST_SKIP() << "Takes a queue of notices that can be filled";
  std::binary_semaphore called(0), flooded(0);
  const auto slow = MakeObject<Subscriber>(), other = MakeObject<Subscriber>();
  slow->action = [&](ISharedFileAccessor* accessor) {
    called.release();
    flooded.acquire();
    return accessor->Unsubscribe(slow.get());
  };
  ASSERT_EQ(file_->Subscribe(slow.get()), sOk);
  ASSERT_EQ(Open("q")->Subscribe(other.get()), sOk);
  EndWrite("p");
  called.acquire();
  folder_.Write("noise", "");
  for (int i = 0; i <= room; ++i) {
    const fs::path name = Path(i % 2 ? "odd" : "even");  // equal notices in a row count as one
    fs::create_hard_link(Path("noise"), name);
    fs::remove(name);
  }
  EndWrite("q");
  flooded.release();
  other->Await(1);
}

TEST_F(SharedFileTest, HearsOfAFolderAgainThatWasMadeAnew) {
  fs::create_directories(Path("release/a"));
  const auto subscriber = MakeObject<Subscriber>();
  ASSERT_EQ(Open("release/a/p")->Subscribe(subscriber.get()), sOk);
  for (const auto& [folder, new_name] :
       {std::pair("release/a", "b"), {"release", "former"}, {"release/a", ""}}) {
    *new_name ? fs::rename(Path(folder), Path(new_name)) : void(fs::remove_all(Path(folder)));
    fs::create_directories(Path("release/a"));
    const int calls = subscriber->calls;
    EndWrite("release/a/p");  // before anybody looks at the new folder
    subscriber->Await(calls + 1);
  }
}

TEST_F(SharedFileTest, TellsOfWritesWhileTheServerOfANetworkFolderIsDead) {
  const auto subscriber = MakeObject<Subscriber>();
  ASSERT_EQ(file_->Subscribe(subscriber.get()), sOk);
  for (const int calls : {1, 2, 3}) {
    EndWrite("p");
    subscriber->Await(calls);
    server_is_dead = true;
  }
  server_is_dead = false;
  server_is_dead.notify_all();
}

TEST_F(SharedFileTest, ASubscriberMayEndEverythingFromItsCall) {
  const auto subscriber = MakeObject<Subscriber>();
  subscriber->action = [&](ISharedFileAccessor* accessor) {
    EXPECT_EQ(accessor->Unsubscribe(subscriber.get()), sOk);
    factory_.reset();
    return sOk;
  };
  ASSERT_EQ(file_->Subscribe(subscriber.get()), sOk);
  EndWrite("p");
  subscriber->Await(1);
  WaitForTeardowns();
  EXPECT_EQ(file_->Subscribe(subscriber.get()), eUnspecified);
}

}  // namespace
}  // namespace oxu
