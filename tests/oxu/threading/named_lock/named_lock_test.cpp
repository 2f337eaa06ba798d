/*
 * These tests take named read-write locks from one object, from several threads and from several
 * processes, and judge them by result codes, by trace lines and by the system's own lists of file
 * locks. The fixture points the data folder at a temporary one, where each lock has a file called
 * "oxu_lock_" plus its name. Other processes are driven through Peer: Start sends an operation,
 * WaitUntilOneWaits confirms that it blocks in the system, and Answer collects the result. Every
 * process makes its lock after the fork, so that none is inherited.
 */
#include "oxu/threading/named_lock/named_lock.h"

#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "oxu/threading/named_lock/sync_objects_factory.h"
#include "peer.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

using ::testing::ElementsAre;
using Operations = INamedReadWriteLock;

class NamedLockTest : public ::testing::Test {
 protected:
  // Init looks the folder up through this variable, so it has to be set before the first lock is
  // made.
  NamedLockTest() { host.environment->Set(u"Data", folder.path().u16string()); }

  // A failed step is recorded but doesn't end the test, because ASSERT can't be used in a function
  // that returns a value.
  ObjectPtr<INamedReadWriteLock> Make(std::u16string_view name = u"data") {
    ObjectPtr<NamedReadWriteLock> lock;
    EXPECT_EQ(Object<NamedReadWriteLock>::CreateInstance(host.locator.get(), lock), sOk);
    EXPECT_EQ(lock->Init(name), sOk);
    return lock;
  }

  // The lines about the lock's file in one of the system's lists: of holders, or of those who wait.
  int CountIn(const std::filesystem::path& list, bool waiting, const char* name) {
    // The file must exist already, as its inode number is what the lists know it by.
    struct stat status;
    EXPECT_EQ(stat((folder.path() / ("oxu_lock_" + std::string(name))).c_str(), &status), 0);
    // The lists write device and inode as "major:minor:inode" and a space. The colon and the space
    // make the match exact: inode 12 is found neither in ":112 " nor in ":123 ".
    const std::string file = ":" + std::to_string(status.st_ino) + " ";
    std::ifstream locks(list);
    int count = 0;
    for (std::string line; std::getline(locks, line);) {
      // Lines of those who wait carry an "->", and those of holders don't.
      count += line.find(file) != line.npos && (line.find("->") != line.npos) == waiting;
    }
    return count;
  }
  // By this process. Not from /proc/locks, which repeats and skips lines while others take locks.
  int CountHeld(const char* name = "data") {
    int count = 0;
    // Each open descriptor has a file here that lists the locks taken through it, so the sum over
    // all of them is what this process holds.
    for (const auto& open_file : std::filesystem::directory_iterator("/proc/self/fdinfo")) {
      count += CountIn(open_file, false, name);
    }
    return count;
  }
  // Only the system's list tells a peer that is blocked from one that hasn't begun yet. The test
  // is for exactly one, so no more than one peer may wait at a time.
  void WaitUntilOneWaits() {
    WaitFor([&] { return CountIn("/proc/locks", true, "data") == 1; });
  }

  // Emptying the tracer makes the next call return only what was traced since this one.
  std::vector<std::string> TakeTrace() {
    std::vector<std::string> lines;
    for (const auto& line : host.tracer->lines()) lines.push_back(line.text);
    host.tracer->Clear();
    return lines;
  }

  TemporaryFolder folder;
  TestServices host;
};

TEST_F(NamedLockTest, ProcessesReadTogetherAndWriteAlone) {
  const auto make = [&] { return Make(); };
  Peer first(make), second(make), writer(make);
  EXPECT_EQ(first.Call(&Operations::LockShared), sOk);
  EXPECT_EQ(second.Call(&Operations::LockShared), sOk);

  writer.Start(&Operations::Lock);
  WaitUntilOneWaits();
  // One of two readers leaves. The other still holds the file, so the writer must not have got in
  // by the next line.
  EXPECT_EQ(first.Call(&Operations::Unlock), sOk);
  EXPECT_FALSE(writer.HasAnswered());
  EXPECT_EQ(second.Call(&Operations::Unlock), sOk);
  EXPECT_EQ(writer.Answer(), sOk);

  first.Start(&Operations::LockShared);
  WaitUntilOneWaits();
  EXPECT_FALSE(first.HasAnswered());
  EXPECT_EQ(writer.Call(&Operations::Unlock), sOk);
  EXPECT_EQ(first.Answer(), sOk);

  writer.Start(&Operations::Lock);
  WaitUntilOneWaits();
  // The first peer still holds its read lock when it is killed. The system drops the file locks of
  // a dead process, which lets the writer in without any Unlock.
  first.Kill();
  EXPECT_EQ(writer.Answer(), sOk);
}

TEST_F(NamedLockTest, ReadersOfAProcessShareOneFileLock) {
  const auto lock = Make();
  EXPECT_EQ(lock->LockShared(), sOk);
  EXPECT_EQ(lock->LockShared(), sOk);
  // Two readers, one file lock: the count stays 1 after the first Unlock and falls to 0 with the
  // second, so only the last reader may release the file.
  EXPECT_EQ(CountHeld(), 1);
  EXPECT_EQ(lock->Unlock(), sOk);
  EXPECT_EQ(CountHeld(), 1);
  EXPECT_EQ(lock->Unlock(), sOk);
  EXPECT_EQ(CountHeld(), 0);
  EXPECT_THAT(TakeTrace(),
              ElementsAre("nrwl\tFirst read lock aquired for 'data'",
                          "nrwl\tAnother read lock aquired for 'data', readers count = 2",
                          "nrwl\tRead lock released for 'data', readers count = 1",
                          "nrwl\tLast read lock released for 'data'0"));

  EXPECT_EQ(lock->Unlock(), eInvalidState);
  EXPECT_EQ(lock->Lock(), sOk);
  EXPECT_EQ(Make(u"other")->Lock(), sOk);  // has nothing to do with it, and ends with its object
  EXPECT_EQ(CountHeld(), 1);
  // The file outlives its lock, or CountIn couldn't look up its inode here.
  EXPECT_EQ(CountHeld("other"), 0);
  EXPECT_EQ(lock->Unlock(), sOk);
  EXPECT_EQ(lock->Unlock(), eInvalidState);
}

TEST_F(NamedLockTest, InitRefusesNamesThatLeadElsewhereAndMissingFolders) {
  ObjectPtr<NamedReadWriteLock> lock;
  ASSERT_EQ(Object<NamedReadWriteLock>::CreateInstance(host.locator.get(), lock), sOk);
  // The last name has its length given, as it would otherwise end at the null character and be the
  // valid name "a".
  constexpr std::u16string_view kNames[] = {u"/../a", u"a\\b", {u"a\0b", 3}};
  for (const std::u16string_view name : kNames) {
    EXPECT_EQ(lock->Init(name), eInvalidArgument);
  }
  // A name must be refused before any file is created for it.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));

  host.environment->Set(u"Data", folder.Name("missing"));
  EXPECT_EQ(lock->Init(u"a"), ePathNotFound);
  // Takes the environment away, so that Init has no service left to ask for the folder.
  host.locator->Set(IEnvironment::Id, 0, nullptr);
  EXPECT_EQ(lock->Init(u"a"), eNoInterface);

  class Folder : public Implements<IDataFolder> {
   public:
    explicit Folder(std::u16string path) : path_(std::move(path)) {}
    result_t GetDataFolder(wstring_t* path) override {
      *path = path_;
      return sOk;
    }

   private:
    const std::u16string path_;
  };
  // With this service Init succeeds although the environment is still gone. The same object can be
  // initialised after its earlier attempts failed.
  host.locator->Set<IDataFolder>(MakeObject<Folder>(folder.path().u16string()));
  EXPECT_EQ(lock->Init(u"a"), sOk);
  lock.reset();
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "oxu_lock_a"));
}

// What the lock guards; in memory that the processes share.
struct SharedPair {
  int a;
  int b;
};

// Writes in every third round from round 0 on, and reads in the others: 600 rounds make 200
// writes. The members are plain integers that only the lock protects. A failure aborts, because a
// failed expectation in a forked process wouldn't reach the parent, while the exit status does.
void ReadAndWrite(INamedReadWriteLock& lock, SharedPair& guarded, int rounds) {
  for (int i = 0; i < rounds; ++i) {
    if (i % 3 != 0) {
      if (lock.LockShared() != sOk || guarded.a != guarded.b) std::abort();
    } else {
      if (lock.Lock() != sOk) std::abort();
      ++guarded.a;
      // The pair is unequal here. Giving way to others makes it likelier that a reader let in by
      // mistake sees that.
      std::this_thread::yield();
      ++guarded.b;
    }
    if (lock.Unlock() != sOk) std::abort();
  }
}

TEST_F(NamedLockTest, GuardsMemoryOfManyThreadsAndProcesses) {
  constexpr int kProcesses = 3, kThreads = 3, kRounds = 600;
  // A shared anonymous mapping starts zeroed and stays common to parent and children after fork,
  // where ordinary memory would be copied.
  void* const memory =
      mmap(nullptr, sizeof(SharedPair), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  auto& guarded = *static_cast<SharedPair*>(memory);

  std::vector<pid_t> processes;
  for (int process = 0; process < kProcesses; ++process) {
    processes.push_back(fork());
    // The parent goes on forking, and only the child runs the rest of the loop body.
    if (processes.back() != 0) continue;
    const auto lock = Make();
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&] { ReadAndWrite(*lock, guarded, kRounds); });
    }
    for (std::thread& thread : threads) thread.join();
    // Leaves without running destructors, as the child has copies of the fixture and would
    // otherwise delete the folder that the others still use.
    _exit(0);
  }
  for (const pid_t process : processes) {
    int status = -1;
    EXPECT_EQ(waitpid(process, &status, 0), process);
    EXPECT_EQ(status, 0);
  }
  // 3 processes of 3 threads with 200 writes each make 1800. A smaller number would mean that two
  // writers overlapped.
  EXPECT_EQ(guarded.a, kProcesses * kThreads * kRounds / 3);
  EXPECT_EQ(guarded.b, guarded.a);
  munmap(memory, sizeof(SharedPair));
}

TEST_F(NamedLockTest, FactoryGivesOnlyLocksThatWork) {
  ObjectPtr<SyncObjectsFactory> factory;
  ASSERT_EQ(Object<SyncObjectsFactory>::CreateInstance(host.locator.get(), factory), sOk);
  ObjectPtr<INamedReadWriteLock> lock;
  EXPECT_EQ(factory->CreateNamedLock(u"../data", lock.Ref()), eInvalidArgument);
  // A refused lock must not be handed out half made.
  EXPECT_FALSE(lock);
  ASSERT_EQ(factory->CreateNamedLock(u"data", lock.Ref()), sOk);
  EXPECT_EQ(lock->Lock(), sOk);
  EXPECT_EQ(CountHeld(), 1);
}

}  // namespace
}  // namespace oxu
