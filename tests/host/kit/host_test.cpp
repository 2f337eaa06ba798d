#include <oxu/host/host.h>

#include <fcntl.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <optional>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/dns_client/resolver.h>
#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/host/descriptor.h>
#include <oxu/host/system_uptime.h>
#include <oxu/host/task.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/memory/memory_cache.h>
#include <oxu/runtime/crypto.h>
#include <oxu/runtime/file_io.h>
#include <oxu/serialization/json_storage.h>
#include <oxu/threading/timer.h>

#include "support/collecting_tracer.h"
#include "support/counting_allocator.h"
#include "support/temporary_folder.h"

namespace oxu::host {
namespace {

// Some interfaces have no id of their own, and every object would answer for them.
struct IHandedOver : Interface<IObject::Id> {};
static_assert(!Identified<IHandedOver> && Identified<IObject> && Identified<ITimer>);

TEST(Host, MakesEveryServiceOnceAndLeavesNothingBehind) {
  const auto allocator = MakeObject<CountingAllocator>();
  std::filesystem::path folder;
  {
    const Host host({.allocator = allocator});
    folder = host.data_folder();
    for (const DefaultService& service : DefaultServiceTable()) {
      for (const iid_t id : service.interfaces) {
        if (id == 0) break;
        ObjectPtr<IObject> found[3];
        std::vector<std::jthread> seekers;
        for (auto& one : found) {
          seekers.emplace_back([&] {
            EXPECT_EQ(host.locator()->GetInterface(id, service.key, one.RefVoid()), sOk)
                << std::hex << id;
          });
        }
        seekers.clear();
        EXPECT_TRUE(found[0] == found[1] && found[1] == found[2]) << std::hex << id;
      }
    }
  }
  EXPECT_TRUE(Module().CanUnload());
  EXPECT_EQ(allocator->balance(), 0);
  EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST(Host, KeepsItsTemporaryFolderFromThoseWhoCleanByAge) {
  const Host host;
  const Descriptor folder(open(host.data_folder().c_str(), O_RDONLY | O_DIRECTORY));
  EXPECT_EQ(flock(folder.get(), LOCK_EX | LOCK_NB), -1);
}

TEST(Host, ClosesTheDataFolderToOthersWhateverTheUmask) {
  const TemporaryFolder root;
  const std::filesystem::path above = root.path() / "a", folder = above / "b";
  const mode_t umask_before = umask(0);
  { const Host host({.data_folder = folder / ""}); }
  umask(umask_before);
  for (const auto& path : {above, folder}) {
    EXPECT_EQ(status(path).permissions(), std::filesystem::perms::owner_all) << path;
  }

  root.Write("file", "");
  EXPECT_THROW(Host({.data_folder = root.path() / "file"}), std::system_error);
}

TEST(Host, ClosesOnlyWhatAnOlderKitLeftOpen) {
  const TemporaryFolder root;
  constexpr auto for_all = std::filesystem::perms(0666), for_group = std::filesystem::perms(0660);
  constexpr auto shared = std::filesystem::perms(0775);
  permissions(root.path(), shared);
  for (const char* const name : {"persistent_q.db", "index.html"}) {
    root.Write(name, "");
    permissions(root.path() / name, for_all);
  }
  for (const auto& kept : {for_group, for_all}) {
    { const Host host({.data_folder = root.path()}); }
    EXPECT_EQ(status(root.path()).permissions(), shared);
    EXPECT_EQ(status(root.path() / "index.html").permissions(), for_all);
    EXPECT_EQ(status(root.path() / "persistent_q.db").permissions(), kept);
    permissions(root.path() / "persistent_q.db", for_all);  // from now on it's the user's own will
  }
}

TEST(Host, EndsInAForkedProcessWithoutTouchingTheParents) {
  std::optional<Host> host(std::in_place);
  const auto ticks = host->Get<ITimer>();
  const auto resolver = host->Get<dns_client::IHostResolver2>();
  const auto pool = host->Get<IThreadPool1>();
  ASSERT_EQ(pool->AddTask(MakeTask([] {}).get(), 0), sOk);
  ASSERT_EQ(pool->WaitForAllTasks(), sOk);
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);
    constexpr int kOwn = 100;  // in place of the parent's
    closefrom(3);
    while (dup(0) < kOwn) continue;
    host.reset();
    for (int own = 3; own <= kOwn; ++own) {
      if (fcntl(own, F_GETFD) < 0) _exit(2);
    }
#ifdef __SANITIZE_THREAD__  // which allows no new threads here
    _exit(0);
#endif
    const bool has_its_own = Host().Get<ITimer>().get() != nullptr;
    _exit(has_its_own ? 0 : 1);
  }
  int status = -1;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_TRUE(exists(host->data_folder()));
}

TEST(Host, NobodyElseCanReadOrReplaceSecuredStorages) {
  using data_storage::IKeyValueDataSourceFactory;
  const TemporaryFolder root;
  const Host host({.data_folder = root.path() / "data"});
  for (const auto& [folder, rights] : {std::pair("readable", 0755), {"shared", 0775}}) {
    std::filesystem::create_directory(root.path() / folder);
    permissions(root.path() / folder, std::filesystem::perms(rights));
  }
  root.Write("readable/old.kvdb", "");
  permissions(root.path() / "readable/old.kvdb", std::filesystem::perms(0644));
  const auto create = [&](const char* path) {
    ObjectPtr<data_storage::IKeyValueDataSource> source;
    ObjectPtr<data_storage::IKeyValueStorage> storage;
    EXPECT_EQ(host.Make<IKeyValueDataSourceFactory>(data_storage::CLSID_KeyValueDataSourceFactory)
                  ->CreateDataSource(wstring_t(root.Name(path)),
                                     IKeyValueDataSourceFactory::kSecured, source.Ref()),
              sOk);
    return source->CreateStorage(storage.Ref());
  };
  EXPECT_EQ(create("data/s.kvdb"), sOk);
  EXPECT_EQ(create("data/new/s.kvdb"), sOk);
  EXPECT_EQ(create("shared/s.kvdb"), eAccessDenied);
  for (const char* const file : {"readable/s.kvdb", "readable/old.kvdb"}) {
    EXPECT_EQ(create(file), sOk);
    EXPECT_EQ(status(root.path() / file).permissions(), std::filesystem::perms(0600)) << file;
  }
}

TEST(Host, TemporaryIosKeepLittleInMemory) {
  const Host host;
  const auto memory = host.Get<IMemoryCacheManager>();
  ObjectPtr<IBlockAllocator> blocks;
  ThrowIfFailed(
      QueryInterfaceOrThrow<IBlockAllocatorSource>(memory.get())->GetBlockAllocator(blocks.Ref()));
  const auto bytes = [&] {
    ICachedAllocator::Statistics statistics{};
    QueryInterfaceOrThrow<ICachedAllocator>(blocks.get())->GetStatistics(&statistics);
    return statistics.block_size * (statistics.blocks_in_use + statistics.cached_blocks);
  };
  std::vector<ObjectPtr<IIO>> ios(4);
  const std::vector<char> data(30 << 20, 'x');
  for (auto& io : ios) {
    ASSERT_EQ(host.Get<ITemporaryIoFactory>()->CreateTemporaryIo(io.Ref()), sOk);
    std::uint32_t written = 0;
    EXPECT_EQ(io->Write(data.data(), data.size(), &written), sOk);
  }
  EXPECT_GT(bytes(), 4u << 20);
  EXPECT_LE(bytes(), ios.size() * (16u << 20));
  ios.clear();
  EXPECT_LE(bytes(), 16u << 20);
  EXPECT_EQ(memory->ShrinkUsedMemory(), sOk);
  EXPECT_EQ(bytes(), 0u);
}

TEST(Host, TemporaryIoWorksWhereTheTemporaryFolderIsALink) {
  const TemporaryFolder root;
  std::filesystem::create_directory_symlink(root.path(), root.path() / "link");
  const char* const former = getenv("TMPDIR");
  const std::string kept = former ? former : "/tmp";
  setenv("TMPDIR", (root.path() / "link").c_str(), 1);
  {
    Host host;
    host.Withhold(IMemoryCacheManager::Id);
    ObjectPtr<IIO> io;
    std::uint32_t written = 0;
    ASSERT_EQ(host.Get<ITemporaryIoFactory>()->CreateTemporaryIo(io.Ref()), sOk);
    EXPECT_EQ(io->Write("x", 1, &written), sOk);
  }
  setenv("TMPDIR", kept.c_str(), 1);
}

TEST(Host, MakesClassesOfBothExports) {
  const Host host;
  EXPECT_TRUE(host.Make<IFileIoFactory>(CLSID_FileIoFactory));
  EXPECT_TRUE(host.Make<ITimer>(CLSID_Timer));
  EXPECT_THROW(host.Make<ITimer>(CLSID_FileIoFactory), exception);
}

TEST(Host, LetsItsServicesBeReplacedOrWithheld) {
  Host host;
  const auto own = host.Make<IJsonStorageFactory>(CLSID_JsonStorageFactory);
  EXPECT_NE(host.Get<IJsonStorageFactory>(), own);
  host.Provide(own);
  EXPECT_EQ(host.Get<IJsonStorageFactory>(), own);

  host.Withhold(IMemoryCryptor::Id);
  EXPECT_THROW(host.Get<IMemoryCryptor>(), GetInterfaceException);
}

TEST(Host, TracesToTheTracerThatItIsGiven) {
  const auto tracer = MakeObject<CollectingTracer>(kTraceInfo);
  const Host host({.tracer = tracer});
  host.Trace(kTraceInfo, "wanted");
  host.Trace(kTraceDebug, "too fine");
  EXPECT_TRUE(tracer->Contains("wanted"));
  EXPECT_FALSE(tracer->Contains("too fine"));
}

TEST(Host, ObjectsThatNeedALocatorAreNotMadeWithoutOne) {
  ObjectPtr<IObject> object;
  EXPECT_EQ(Module().Create(nullptr, CLSID_TimerFactory, object), eInvalidArgument);
  EXPECT_EQ(Module().Create(nullptr, CLSID_TemporaryIoFactory, object), eInvalidArgument);
  EXPECT_EQ(Module().Create(nullptr, CLSID_Timer, object), eInvalidArgument);
}

TEST(SystemUptime, CountsFromTheLatestWakingThatItHasNoticed) {
  constexpr std::int64_t kMinute = 600'000'000;
  static std::int64_t awake, asleep;
  awake = 60 * kMinute, asleep = 0;
  const auto uptime = MakeObject<SystemUptime>(
      [](clockid_t clock) { return clock == CLOCK_BOOTTIME ? awake + asleep : awake; });
  const auto since_waking = [&] {
    std::uint64_t time = 0;
    EXPECT_EQ(uptime->GetTimeSinceResume(&time), sOk);
    return time;
  };
  EXPECT_EQ(since_waking(), 0u);
  for (int night = 0; night < 2; ++night) {
    asleep += 480 * kMinute;
    EXPECT_EQ(since_waking(), 1u);
    awake += 11 * kMinute;
    EXPECT_EQ(since_waking() / kMinute, 11u);
  }
}

}  // namespace
}  // namespace oxu::host
