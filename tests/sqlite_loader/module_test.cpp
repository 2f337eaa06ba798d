// The classes that stand on SQLite, as a host gets them from the module.
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <optional>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <oxu/host/host.h>
#include <oxu/key_value_storage/key_value_service.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/object_cache/objects_cache.h>
#include <oxu/persistent_queue/persistent_queue.h>
#include <oxu/persistent_queue/upgrade.h>

#include "support/processes.h"
#include "support/sqlite/shell.h"
#include "support/temporary_folder.h"
#include "support/varnel/fake_report.h"

namespace oxu {
namespace {

namespace fs = std::filesystem;
using object_cache::IExpiringObjectsCache;

TEST(SqliteModuleTest, MakesEveryClass) {
  varnel::ReportStore store;
  const auto root = MakeObject<varnel::FakeRoot>();
  AddReportPlugin(*root, store);
  host::Host host;
  // The root with the report plugin is provided before the first class is made, so each of them
  // can find it.
  host.Provide(ObjectPtr<IGRootProvider>(root));

  using namespace data_storage;
  host.Make<IKeyValueStorageFileManager>(CLSID_KeyValueStorageFactory);
  host.Make<IIndexedKeyValueStorageFactory>(CLSID_KeyValueStorageFactoryWithSettings);
  host.Make<IIndexedKeyValueStorageFactory>(CLSID_SecuredKeyValueStorageFactoryWithSettings);
  host.Make<IKeyValueDataSourceFactory>(CLSID_KeyValueDataSourceFactory);
  host.Make<persistent_queue::IQueueFactory>(persistent_queue::CLSID_SqliteQueueFactory);
  host.Make<IComponentUpgrader>(persistent_queue::CLSID_PersistentQueueUpgrader);
  for (const DirectClass id :
       {object_cache::CLSID_RollbackInfoObjectsCache, object_cache::CLSID_OrixObjectsCache}) {
    const std::uint32_t seconds = 60;
    // The caches are also used once: an empty value is stored under "k" with 60 passed as its
    // seconds.
    EXPECT_EQ(host.Make<IExpiringObjectsCache>(id)->Set(BytesOf("k"), {}, &seconds), sOk);
  }
}

TEST(SqliteModuleTest, TheKitKeepsValuesBetweenRuns) {
  const TemporaryFolder folder;
  const host::HostOptions options{.data_folder = folder.path()};
  // Each round is a run with a new host over the same folder. The first finds nothing to read or
  // delete. The second finds the "v" that the first has stored, and can delete it.
  for (const result_t expected : {eNotFound, sOk}) {
    const host::Host host(options);
    const auto values = host.Get<IKeyValueStorage>();
    vector_t<std::uint8_t> value;
    EXPECT_EQ(values->GetValue(BytesOf("k"), &value), expected);
    EXPECT_EQ(values->DeleteValue(BytesOf("k")), expected);
    EXPECT_EQ(values->SetValue(BytesOf("k"), BytesOf("v")), sOk);
  }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which lock their own memory
// A host's own handler, from before the module is loaded.
std::atomic<bool> uses_module_in_forked_process = false;
// Child handlers run in the order of their registration. This one is registered while the program
// starts, so in the child it runs before any that the module adds when it is loaded.
[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, [] {
  // Other forks of the test program pass through here too and must go on as usual.
  if (!uses_module_in_forked_process) return;
  // A child that hangs on a lock is ended by the signal, which gives waitpid a status other than
  // 0.
  alarm(30);
  const host::Host host;
  // The child ends inside fork() and never returns into the test. The result of SetValue becomes
  // its exit status.
  _exit(host.Get<IKeyValueStorage>()->SetValue(BytesOf("k"), BytesOf("v")));
});

// The writers keep the module busy, so that forks can happen in the middle of a SetValue. The
// child has only the forking thread, so a lock that a writer held at that moment has no owner
// there to release it.
TEST(SqliteModuleTest, AForkHandlerOfTheHostCanStoreValues) {
  const host::Host host;
  const auto values = host.Get<IKeyValueStorage>();
  std::vector<std::jthread> writers;
  for (int i = 0; i < 2; ++i) {
    // The threads are declared after host and values, so they are stopped and joined before these
    // are released.
    writers.emplace_back([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) values->SetValue(BytesOf("k"), BytesOf("v"));
    });
  }
  uses_module_in_forked_process = true;
  for (int i = 0; i < 10; ++i) {
    // Not 0, so that a waitpid that fails is not taken for a success.
    int status = -1;
    waitpid(fork(), &status, 0);
    EXPECT_EQ(status, 0);
  }
  uses_module_in_forked_process = false;
}
#endif

// The last process that closes a database takes its log into it and deletes the log.
TEST(SqliteModuleTest, OtherProcessesFindADatabaseInUseAsLongAsItIsOpen) {
  const TemporaryFolder folder;
  const fs::path database = folder.path() / "t.kvdb";
  // Stores one key with an empty value, so that there is something in the log, and returns the
  // storage, which keeps the database open.
  const auto open = [&](const host::Host& host, std::string_view key) {
    ObjectPtr<data_storage::IKeyValueStorage> storage;
    const auto factory = host.Make<data_storage::IKeyValueStorageFactory>(
        data_storage::CLSID_KeyValueStorageFactory);
    EXPECT_EQ(factory->Create(wstring_t(database.u16string()), storage.Ref()), sOk);
    EXPECT_EQ(storage->Set(BytesOf(key), {}), sOk);
    return storage;
  };
  // The query opens and closes the database from outside. If nobody else has it open, that close
  // removes the log, so a log that is still there shows another user.
  const auto is_in_use = [&] {
    Sql(database, "select * from storage;");
    return fs::exists(database.string() + "-wal");
  };

  // Optional, so that the host can be released in the middle of the test.
  std::optional<host::Host> host(std::in_place);
  auto storage = open(*host, "first");
  EXPECT_TRUE(is_in_use());
  // Closing any descriptor of a file drops the POSIX record locks that the process has on it.
  // Every file is opened and closed here, and the database must still be found in use.
  for (const auto& file : fs::directory_iterator(folder.path())) std::ifstream(file.path()).get();
  EXPECT_TRUE(is_in_use());

  // This child is forked while the storage is open and outlives the daemon. What it inherited must
  // not count as a use of the database.
  const ChildProcess idle([](auto answer) { answer(0); });
  ChildProcess daemon([&](auto answer) {
    const host::Host own;
    const auto opened = open(own, "second");
    // The answer does not return, so own and opened stay alive until the kill. It is 0 if no
    // expectation has failed in the child.
    answer(testing::Test::HasFailure());
  });
  EXPECT_EQ(daemon.result(), 0);
  storage.reset();
  host.reset();
  // Now only the daemon keeps the database open.
  EXPECT_TRUE(is_in_use());
  // A killed process closes nothing properly, so its log is left for the next query, which is then
  // the last user and takes it in.
  daemon.Kill();
  EXPECT_FALSE(is_in_use());
  EXPECT_EQ(Sql(database, "select keylob from storage;"), "first\nsecond");
}

TEST(SqliteModuleTest, TakesTheLibraryOnlyFromTheModulesFolder) {
  const TemporaryFolder folder;
  const fs::path module = OXU_MODULE_PATH;
  // Only the module is copied, so the library is missing beside it although it exists in the
  // original folder.
  fs::copy_file(module, folder.path() / "liboxu.so");
  const host::Host host({.module_path = folder.path() / "liboxu.so"});
  const auto factory =
      host.Make<data_storage::IKeyValueStorageFactory>(data_storage::CLSID_KeyValueStorageFactory);
  const auto open = [&] {
    ObjectPtr<data_storage::IKeyValueStorage> storage;
    return factory->Create(wstring_t(folder.Name("t.kvdb")), storage.Ref());
  };
  // The factory could be made without the library and reports the lack when a storage is created.
  // The queue factory below reports it when it is made itself.
  EXPECT_EQ(open(), eModuleNotFound);
  ObjectPtr<persistent_queue::IQueueFactory> queues;
  EXPECT_EQ(
      host.module().Create(host.locator(), persistent_queue::CLSID_SqliteQueueFactory, queues),
      eModuleNotFound);

  // A file that is there but is no library must give another error than a missing one.
  folder.Write("dblite.so", std::string(4096, 'j'));
  EXPECT_EQ(open(), eImageBadFormat);

  fs::copy_file(module.parent_path() / "dblite.so", folder.path() / "dblite.so",
                fs::copy_options::overwrite_existing);
  // The same factory succeeds now, so the earlier failures have not been remembered.
  EXPECT_EQ(open(), sOk);
}

}  // namespace
}  // namespace oxu
