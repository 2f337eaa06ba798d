/*
 * Exercises a key-value storage kept in SQLite files through its interfaces, and checks the
 * outcome from outside with the SQLite shell, foreign connections and child processes. The fixture
 * makes factories through the dispatcher, which get their services from a test locator, and every
 * path it gives out lies in a temporary folder, so no test meets the files of another. Calling the
 * fixture's way of opening twice gives two storages of one file, and the tests of locks and
 * deletion build on that. Some tests replace function addresses in the SQLite binding, which the
 * whole process shares, and must put them back before they end. What can't be undone, such as a
 * change of user or a fault inside SQLite, happens in a process of its own.
 */
#include <oxu/key_value_storage/key_value_storage.h>

#include <sys/resource.h>

#include <future>
#include <optional>
#include <thread>
#include <utility>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <oxu/runtime/get_interface.h>
#include <oxu/system_services/thread_performance.h>

#include "key_value_storage/dispatcher.h"
#include "oxu/runtime/sync/thread_priority.h"
#include "sqlite_loader/binding.h"
#include "sqlite_loader/connection.h"
#include "sqlite_loader/database_files.h"
#include "support/processes.h"
#include "support/small_disk.h"
#include "support/sqlite/killed_writers.h"
#include "support/sqlite/shell.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace data_storage {
namespace {

using namespace oxu;
using namespace std::chrono_literals;
using testing::ElementsAre;
namespace fs = std::filesystem;

// GoogleTest makes a new fixture for each test, so services, folder and factories are new each
// time. A test may leave files behind, but not changes to the process.
class KeyValueStorageTest : public testing::Test {
 protected:
  template <class T>
  ObjectPtr<T> Make(FactoryClass id) {
    // The dispatcher yields a class factory for the id, and that factory yields the object as
    // interface T. The checks are EXPECT because ASSERT can't be used in a function that returns a
    // value; after a failure the caller goes on with whatever the pointer holds.
    ObjectPtr<IObjectFactory> factory;
    ObjectPtr<T> object;
    EXPECT_EQ(KeyValueStorageDispatcher(services_.locator.get(), id, factory.Ref()), sOk);
    EXPECT_EQ(factory->CreateInstance(services_.locator.get(), T::Id, object.RefVoid()), sOk);
    return object;
  }

  // The root is a name inside the temporary folder and needn't exist yet: "a/b" is given before
  // either folder is there. The object is made by its construction interface and can be used as a
  // factory only after Construct.
  ObjectPtr<IIndexedKeyValueStorageFactory> MakeIndexed(FactoryClass id, const char* root) {
    const auto construct = Make<IKeyValueStorageFactoryConstruct>(id);
    EXPECT_EQ(construct->Construct({Path(root)}), sOk);
    return QueryInterfaceOrThrow<IIndexedKeyValueStorageFactory>(construct.get());
  }

  wstring_t Path(std::string_view name = "t.kvdb") const { return wstring_t(folder_.Name(name)); }

  // Each call asks the factory for a new storage, so two calls with one name compete for the file
  // like separate users. The storage stays open as long as the returned pointer is held; a bare
  // Open() as a statement closes it again at once.
  ObjectPtr<IKeyValueStorage> Open(std::string_view name = "t.kvdb", std::uint32_t flags = 0) {
    ObjectPtr<IKeyValueStorage> storage;
    EXPECT_EQ(factory_->Create(Path(name), flags, storage.Ref()), sOk);
    return storage;
  }

  // The transaction belongs to the storage object itself, so calls on that storage between begin
  // and end are part of it, while those on another storage of the same file are not.
  static ObjectPtr<IKeyValueStorageTransaction> TransactionOf(
      const ObjectPtr<IKeyValueStorage>& s) {
    return QueryInterfaceOrThrow<IKeyValueStorageTransaction>(s.get());
  }

  static result_t Set(const ObjectPtr<IKeyValueStorage>& storage, std::string_view key,
                      std::string_view value) {
    return storage->Set(BytesOf(key), BytesOf(value));
  }

  // The value, or the text of the failure.
  static std::string Get(const ObjectPtr<IKeyValueStorage>& storage, std::string_view key) {
    // The buffer starts with three bytes so that a Get which succeeds without emptying it shows
    // up: an empty value must read as "", not as the old contents.
    Buffer value{1, 2, 3};
    const result_t result = storage->Get(BytesOf(key), &value, nullptr);
    return result == sOk ? TextOfBytes(value) : std::string(ResultCodeToText(result));
  }

  // The order of these members matters: the factories below are made in their initializers from
  // the locator, and the file's path from the folder. They are destroyed in reverse, so the
  // factories go before the folder and the services.
  TestServices services_;
  TemporaryFolder folder_;
  const fs::path file_ = folder_.path() / "t.kvdb";
  const ObjectPtr<IKeyValueStorageFactoryEx> factory_ =
      Make<IKeyValueStorageFactoryEx>(CLSID_KeyValueStorageFactory);
  const ObjectPtr<IKeyValueStorageFileManager> files_ =
      Make<IKeyValueStorageFileManager>(CLSID_KeyValueStorageFactory);
};

TEST_F(KeyValueStorageTest, SharesItsFileWithTheStandardTool) {
  const auto storage = Open();
  // The shell must see exactly this row: 616263 and 78797A are the bytes of "abc" and "xyz" in
  // hex. The hash is part of the file format, so a change to its calculation would make the
  // entries of existing files impossible to find.
  ASSERT_EQ(Set(storage, "abc", "xyz"), sOk);
  EXPECT_EQ(Sql(file_,
                "select id, keyhash, hex(keylob), hex(valuelob) from storage;"
                "pragma journal_mode; pragma integrity_check;"),
            "1|4216411921|616263|78797A\nwal\nok");

  // Two different keys with one hash, 4216411340, so a lookup must compare the key's bytes too. A
  // null value reads as an empty one.
  Sql(file_,
      "insert into storage (keyhash, keylob, valuelob) values"
      " (4216411340, cast('aao' as blob), x'31'), (4216411340, cast('ab0' as blob), null);");
  EXPECT_EQ(Get(storage, "aao"), "1");
  EXPECT_EQ(Get(storage, "ab0"), "");
}

// What all former versions wrote, tabs and all.
TEST_F(KeyValueStorageTest, OpensAFileOfFormerVersions) {
  // The blobs spell "key" and "value". The storage must find the entry by the stored hash without
  // creating the table anew.
  Sql(file_,
      "PRAGMA journal_mode = WAL;"
      "CREATE TABLE storage (\t\t\tid INTEGER PRIMARY KEY ASC,\t\t\tkeyhash INTEGER,\t\t\t"
      "keylob BLOB,\t\t\tvaluelob BLOB);"
      "INSERT INTO storage VALUES(1,4216789585,X'6b6579',X'76616c7565');"
      "CREATE INDEX storage_key ON storage (keyhash ASC);");
  const auto storage = Open();
  EXPECT_EQ(Get(storage, "key"), "value");
  EXPECT_EQ(Set(storage, "key", "new"), sOk);
  // The id is still 1: Set changes the existing row and doesn't replace it by a new one.
  EXPECT_EQ(Sql(file_, "select id, valuelob from storage;"), "1|new");
}

TEST_F(KeyValueStorageTest, KeepsEntriesByKeyAndById) {
  const auto storage = Open();
  // Add on a key that exists fails, leaves the value alone and still reports the id of the
  // existing entry, which is why both ids must agree.
  EntryId id = 0, same = 0;
  ASSERT_EQ(storage->Add(BytesOf("k"), BytesOf("first"), &id), sOk);
  EXPECT_EQ(storage->Add(BytesOf("k"), BytesOf("second"), &same), eAlreadyExists);
  EXPECT_EQ(same, id);
  EXPECT_EQ(Get(storage, "k"), "first");

  EXPECT_EQ(storage->Update(BytesOf("k"), BytesOf("updated")), sOk);
  EXPECT_EQ(Get(storage, "k"), "updated");
  EXPECT_EQ(storage->UpdateById(id, BytesOf("by id")), sOk);
  EXPECT_EQ(Get(storage, "k"), "by id");
  EXPECT_EQ(Set(storage, "k", "set"), sOk);
  Buffer key, value;
  EXPECT_EQ(storage->GetById(id, &key, &value), sOk);
  EXPECT_EQ(TextOfBytes(key) + TextOfBytes(value), "kset");

  // Once the entry is gone, its key and its id must both miss in every operation that follows.
  // None of the updates may create an entry, unlike Set.
  EXPECT_EQ(storage->DeleteById(id), sOk);
  EXPECT_EQ(Get(storage, "k"), "Not found");
  EXPECT_EQ(storage->GetById(id, &key, &value), eNotFound);
  EXPECT_EQ(storage->UpdateById(id, {}), eNotFound);
  EXPECT_EQ(storage->DeleteById(id), eNotFound);
  EXPECT_EQ(storage->Update(BytesOf("k"), {}), eNotFound);
  EXPECT_EQ(storage->Delete(BytesOf("abc")), eNotFound);
  // The trace names the key by its hash; 4216411921 is that of "abc", as in the first test.
  EXPECT_TRUE(services_.tracer->Contains("result = false: key not found - 4216411921"));

  // An empty key is a key like others: it can be set, read and deleted.
  EXPECT_EQ(storage->Set({}, BytesOf("of no key")), sOk);
  EXPECT_EQ(Get(storage, ""), "of no key");
  EXPECT_EQ(storage->Delete({}), sOk);
}

TEST_F(KeyValueStorageTest, TellsOfAKeyThatIsThereTwice) {
  const auto storage = Open();
  Set(storage, "k", "v");
  // The null id makes SQLite assign a fresh one, so the row is there a second time with the same
  // hash and key. Set and Update would then touch two rows, and both refuse; the 2 in the trace is
  // the number of rows.
  Sql(file_, "insert into storage select null, keyhash, keylob, valuelob from storage;");
  EXPECT_EQ(Set(storage, "k", "w"), eUnexpected);
  EXPECT_EQ(storage->Update(BytesOf("k"), {}), eUnexpected);
  EXPECT_TRUE(services_.tracer->Contains("possible base corruption - 2 for key"));
}

TEST_F(KeyValueStorageTest, EnumeratesWithoutHoldingALock) {
  auto storage = Open();
  for (const char* key : {"a", "b", "c"}) Set(storage, key, "v");
  ObjectPtr<IKeyValueStorageEnumerator> entries;
  ASSERT_EQ(storage->CreateEnumerator(entries.Ref()), sOk);
  Buffer bytes;
  EntryId id = 0;
  // A new enumerator stands before the first entry, so there is nothing to read until MoveNext
  // succeeds.
  EXPECT_EQ(entries->GetKey(&bytes), eInvalidState);
  ASSERT_EQ(entries->MoveNext(), sOk);

  // Another storage deletes the very entry the enumerator stands on, and the file is compacted as
  // well. Both would fail or wait if the enumerator held a read open between calls. The value is
  // fetched only when asked for, hence eNotFound.
  EXPECT_EQ(Open()->Delete(BytesOf("a")), sOk);
  EXPECT_EQ(storage->Compact(), sOk);
  EXPECT_EQ(entries->GetValue(&bytes), eNotFound);

  // The enumerator must go on after its storage's last outside pointer is gone. It continues
  // behind the deleted entry, so "b" and "c" remain, and past the end it has no current entry any
  // more.
  storage.reset();
  std::vector<std::string> keys;
  while (entries->MoveNext() == sOk && entries->GetKey(&bytes) == sOk) {
    keys.push_back(TextOfBytes(bytes));
  }
  EXPECT_THAT(keys, ElementsAre("b", "c"));
  EXPECT_EQ(entries->GetId(&id), eInvalidState);

  // Reset leads back to the start each time. "a" had id 1 and is deleted, so the first entry now
  // has id 2.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(entries->Reset(), sOk);
    EXPECT_EQ(entries->MoveNext(), sOk);
    EXPECT_EQ(entries->GetId(&id), sOk);
    EXPECT_EQ(id, 2);
  }
  // The enumerator still stands on id 2 when everything is cleared; the next step finds nothing
  // and ends normally with sFalse, not with an error.
  EXPECT_EQ(Open()->Clear(), sOk);
  EXPECT_EQ(entries->MoveNext(), sFalse);
}

TEST_F(KeyValueStorageTest, CommitsOrRollsBackAllOfATransaction) {
  const auto storage = Open();
  const auto transaction = TransactionOf(storage);
  // A commit without a begin is an error. So is Compact inside a transaction, as the next block
  // shows, and that failure must not keep the rollback from working.
  EXPECT_EQ(transaction->CommitTransaction(), eUnspecified);

  ASSERT_EQ(transaction->BeginTransaction(), sOk);
  Set(storage, "lost", "v");
  EXPECT_EQ(storage->Compact(), eUnspecified);
  EXPECT_EQ(transaction->RollbackTransaction(), sOk);

  ASSERT_EQ(transaction->BeginTransaction(), sOk);
  Set(storage, "kept", "v");
  // The refused Add must not undo the transaction around it: "kept" is still committed. "lost"
  // went with the rollback.
  EXPECT_EQ(storage->Add(BytesOf("kept"), {}, nullptr), eAlreadyExists);
  EXPECT_EQ(transaction->CommitTransaction(), sOk);
  EXPECT_EQ(Sql(file_, "select keylob from storage;"), "kept");
}

TEST_F(KeyValueStorageTest, StoragesOfOneFileInsertEachKeyOnce) {
  constexpr int kKeys = 60;
  // Each of the four threads sets the same 60 keys "set0" to "set59" and tries to add the same
  // keys "0" to "59". An Add succeeds for one thread per key, so the sum is 60 and the table holds
  // 2 * 60 = 120 rows. More would mean that a check for the key and its insertion were not one
  // step.
  std::atomic<int> added = 0;
  std::vector<std::jthread> writers;
  for (int writer = 0; writer < 4; ++writer) {
    writers.emplace_back([&] {
      const auto storage = Open();
      for (int i = 0; storage && i < kKeys; ++i) {
        EXPECT_EQ(Set(storage, "set" + std::to_string(i), "v"), sOk);
        const result_t result = storage->Add(BytesOf(std::to_string(i)), {}, nullptr);
        EXPECT_THAT(result, testing::AnyOf(sOk, eAlreadyExists));
        added += result == sOk;
        // Compacts at 0, 20 and 40 in every thread, in the midst of the others' writes, which must
        // wait and not fail.
        if (i % 20 == 0) {
          EXPECT_EQ(storage->Compact(), sOk);
        }
      }
    });
  }
  // Destroying the threads joins them; the counter is final only after that.
  writers.clear();
  EXPECT_EQ(added, kKeys);
  EXPECT_EQ(Sql(file_, "select count(*) from storage;"), std::to_string(2 * kKeys));
}

TEST_F(KeyValueStorageTest, AWriterWithoutPausesLetsOthersHaveTheirTurn) {
  const auto busy = Open(), other = Open();
  // Declared after the storages, so it is destroyed first: its destructor requests the stop and
  // joins before the storages it uses are closed. This also holds when the ASSERT below leaves the
  // test early.
  const std::jthread writer([&](std::stop_token stop) {
    for (int i = 0; !stop.stop_requested(); ++i) EXPECT_EQ(Set(busy, "i", std::to_string(i)), sOk);
  });
  for (int i = 0; i < 30; ++i) ASSERT_EQ(Set(other, "k", std::to_string(i)), sOk);
}

TEST_F(KeyValueStorageTest, OfTwoTransactionsThatWaitForEachOtherOneFailsAtOnce) {
  const auto first = Open(), second = Open();
  // Both transactions read first, so each holds a view of the file that stands in the way of the
  // other's write. Neither write could ever go on if both simply waited.
  for (const auto& storage : {first, second}) {
    TransactionOf(storage)->BeginTransaction();
    Get(storage, "k");
  }
  // The rollback follows even a failed Set, because the loser's transaction must end before the
  // other write can get through. The result is kept from before it.
  const auto write = [](const ObjectPtr<IKeyValueStorage>& storage) {
    const result_t result = Set(storage, "k", "v");
    TransactionOf(storage)->RollbackTransaction();
    return result;
  };
  auto other = std::async(std::launch::async, write, second);
  const result_t own = write(first);
  // Which of the two loses depends on timing, so the order is left open.
  EXPECT_THAT((std::array{own, other.get()}), testing::UnorderedElementsAre(sOk, eUnspecified));
}

TEST_F(KeyValueStorageTest, WritesAfterAnotherThreadHasDoneWithAnOldSnapshot) {
  const auto reader = Open(), writer = Open();
  TransactionOf(reader)->BeginTransaction();
  EXPECT_EQ(Get(reader, "k"), "Not found");
  // A change of the schema from outside makes the reader's snapshot older than the file. The
  // writer's transaction begins after it and must wait until that snapshot is given up.
  Sql(file_, "create table newer (a);");
  TransactionOf(writer)->BeginTransaction();
  // The write blocks its thread, and this thread has to stay free to end the reader's transaction.
  // The timeout after 100 ms shows that the write really waits and hasn't failed at once.
  auto write = std::async(std::launch::async, [&] { return Set(writer, "k", "v"); });
  EXPECT_EQ(write.wait_for(100ms), std::future_status::timeout);
  TransactionOf(reader)->CommitTransaction();
  EXPECT_EQ(write.get(), sOk);
  EXPECT_EQ(TransactionOf(writer)->CommitTransaction(), sOk);
  EXPECT_EQ(Get(reader, "k"), "v");
}

TEST_F(KeyValueStorageTest, WaitsForALockOfAnotherProcess) {
  const auto storage = Open();
  // "begin immediate" takes the write lock in the other connection without writing anything. The
  // optional lets the test drop it midway.
  std::optional<ForeignConnection> lock(std::in_place, file_, "begin immediate;");
  auto write = std::async(std::launch::async, [&] { return Set(storage, "k", "v"); });
  EXPECT_EQ(write.wait_for(100ms), std::future_status::timeout);
  // Readers aren't held up by the lock and see the state before the write.
  EXPECT_EQ(Get(Open(), "k"), "Not found");
  lock.reset();
  EXPECT_EQ(write.get(), sOk);
}

TEST_F(KeyValueStorageTest, GivesUpALockThatStays) {
  // Two kinds of holder: a foreign connection on t.kvdb and a transaction of another storage in
  // this process on u.kvdb. They end in different codes, eUnspecified for the first and
  // eUnexpected for the second.
  const auto of_process = Open(), of_storage = Open("u.kvdb"), holder = Open("u.kvdb");
  const ForeignConnection lock(file_, "begin immediate;");
  TransactionOf(holder)->BeginTransaction();
  Set(holder, "k", "held");

  // Runs beside the write below, so the test waits for both limits at the same time and not one
  // after the other.
  auto write = std::async(std::launch::async, [&] { return Set(of_process, "k", "v"); });
  EXPECT_EQ(Set(of_storage, "k", "v"), eUnexpected);
  EXPECT_EQ(write.get(), eUnspecified);

  // The write that gave up must not have harmed the holder, whose value is still committed.
  TransactionOf(holder)->CommitTransaction();
  EXPECT_EQ(Get(of_storage, "k"), "held");
}

TEST_F(KeyValueStorageTest, LeavesAForeignOrDamagedFileAsItIs) {
  // Two pages' worth of bytes that are no SQLite database. Opening must report it and leave every
  // byte in place.
  const std::string junk(8192, 'j');
  folder_.Write("x.kvdb", junk);
  ObjectPtr<IKeyValueStorage> storage;
  EXPECT_EQ(factory_->Create(Path("x.kvdb"), 0, storage.Ref()), eBasesCorrupted);
  EXPECT_EQ(folder_.Read("x.kvdb"), junk);
  EXPECT_EQ(factory_->Create(Path("no/folder"), 0, storage.Ref()), eUnspecified);
  // 14 is SQLITE_CANTOPEN; the trace keeps SQLite's own code, which eUnspecified doesn't tell.
  EXPECT_TRUE(services_.tracer->Contains("; SQLite returned 14"));

  // The storage is a temporary and closes at the end of this statement, before the page is
  // damaged. The file can still be opened afterwards; the damage shows when the key is read, and
  // doesn't prevent deletion.
  Set(Open(), "k", "v");
  DamagePage(file_, 2);
  EXPECT_EQ(Get(Open(), "k"), "Bases corrupted");
  EXPECT_EQ(files_->Delete(Path()), sOk);
}

// One entry of a later page has a smaller id than those before it.
TEST_F(KeyValueStorageTest, EndsTheEnumerationOfADamagedFile) {
  Open();
  // 400 values of 100 bytes make 40,000 bytes, which fill several pages of 4096. The checkpoint
  // moves them from the log into the main file, whose bytes are read next.
  Sql(file_,
      "insert into storage select value, 0, '', zeroblob(100) from generate_series(1, 400);"
      "pragma wal_checkpoint(truncate);");
  std::string bytes = folder_.Read("t.kvdb");
  constexpr std::size_t kPage = 4096;
  constexpr char kTableLeaf = 0x0D;
  // Goes backwards from the last page to one that holds table rows; its first byte is 0x0D. Pages
  // of the index have another type and are passed over.
  std::size_t page = bytes.size() - kPage;
  while (bytes[page] != kTableLeaf) page -= kPage;
  // Bytes 8 and 9 of a leaf page hold the offset of its first entry, high byte first. The entry
  // begins with its length and then its id, both in groups of seven bits where a set high bit
  // means that more follow.
  const auto* const header = reinterpret_cast<const std::uint8_t*>(&bytes[page]);
  std::size_t id = page + header[8] * 256 + header[9];
  while (bytes[id++] & 0x80) continue;  // the entry's length
  // Clears the high group of the id and keeps the mark that another byte follows. An id of 300 is
  // 0x82 0x2C, that is 2 * 128 + 44, and becomes 0x80 0x2C, which is 44.
  bytes[id] = '\x80';
  folder_.Write("t.kvdb", bytes);

  const auto storage = Open();
  ObjectPtr<IKeyValueStorageEnumerator> enumerator;
  ASSERT_EQ(storage->CreateEnumerator(enumerator.Ref()), sOk);
  // The limit of 1000 is well above the 400 entries. An enumeration that took the smaller id for
  // its new position would go round over the same entries and never end. More than 100 steps show
  // that the intact pages before it were still read.
  int steps = 0;
  result_t result = sOk;
  while (steps < 1000 && (result = enumerator->MoveNext()) == sOk) ++steps;
  EXPECT_EQ(result, eBasesCorrupted);
  EXPECT_GT(steps, 100);
}

TEST_F(KeyValueStorageTest, GivesSpaceBackWhileItIsOpen) {
  const auto storage = Open();
  // Counts the log too, since space that only moved from the file to the log isn't given back.
  const auto size = [&] { return fs::file_size(file_) + fs::file_size(file_.string() + "-wal"); };
  TransactionOf(storage)->BeginTransaction();
  // 1000 values of 3000 bytes are 3,000,000 bytes by themselves; keys and page overhead push the
  // sum above the bound checked below.
  for (int i = 0; i < 1000; ++i) Set(storage, std::to_string(i), std::string(3000, 'x'));
  TransactionOf(storage)->CommitTransaction();
  EXPECT_GT(size(), 3'000'000u);
  EXPECT_EQ(storage->Clear(), sOk);
  EXPECT_EQ(storage->Compact(), sOk);
  EXPECT_LT(size(), 100'000u);
}

TEST_F(KeyValueStorageTest, GoesOnAfterAFullDisk) {
  // Must come before Open, so that the file is created on the small disk, and is destroyed after
  // the storage because it is declared first.
  const SmallDisk disk(folder_.path());
  if (!disk.mounted()) GTEST_SKIP() << "Needs the right to mount";
  const auto storage = Open();
  ASSERT_EQ(Set(storage, "old", "v"), sOk);
  disk.Fill();
  const std::string large(20'000, 'x');
  EXPECT_EQ(Set(storage, "new", large), eOutOfSpace);
  // The result of this Set is left open, since the lack of space may show only when the
  // transaction is written out. The commit has to report it in any case.
  TransactionOf(storage)->BeginTransaction();
  Set(storage, "new", large);
  EXPECT_EQ(TransactionOf(storage)->CommitTransaction(), eOutOfSpace);
  EXPECT_EQ(Get(storage, "new"), "Not found");

  disk.Free();
  EXPECT_EQ(Set(storage, "new", large), sOk);
  // "old" survived both failures, and "new" is there once.
  EXPECT_EQ(Sql(file_, "select keylob from storage;"), "old\nnew");
}

TEST_F(KeyValueStorageTest, KeepsNoPartOfATransactionThatAFullDiskHasUndone) {
  const SmallDisk disk(folder_.path());
  if (!disk.mounted()) GTEST_SKIP() << "Needs the right to mount";
  const auto storage = Open();
  const auto transaction = TransactionOf(storage);
  // Both ways to end such a transaction are tried. The 2 MiB value already fails in Set, before
  // any commit, and the whole transaction is undone with it.
  for (const bool commit : {false, true}) {
    ASSERT_EQ(transaction->BeginTransaction(), sOk);
    ASSERT_EQ(Set(storage, "before", "v"), sOk);
    ASSERT_EQ(Set(storage, "large", std::string(2 << 20, 'x')), eOutOfSpace);
    // With the transaction gone, this write would otherwise be stored on its own. It is refused
    // until the caller has ended the transaction: a rollback then succeeds, while a commit fails
    // because "before" is lost.
    EXPECT_EQ(Set(storage, "after", "v"), eInvalidState);
    EXPECT_EQ(commit ? transaction->CommitTransaction() : transaction->RollbackTransaction(),
              commit ? eUnspecified : sOk);
    EXPECT_EQ(Get(storage, "before"), "Not found");
    EXPECT_EQ(Get(storage, "after"), "Not found");
  }
  EXPECT_EQ(Set(storage, "later", "v"), sOk);
}

TEST_F(KeyValueStorageTest, DoesNotJoinAFileThatWasDeletedUnderItsStorages) {
  auto stranded = Open();
  // The open storage keeps the removed files alive without a name. A new storage at this path must
  // not end up sharing them, so creation fails until the old one is closed.
  for (const char* suffix : {"", "-wal", "-shm"}) fs::remove(file_.string() + suffix);
  ObjectPtr<IKeyValueStorage> storage;
  EXPECT_EQ(factory_->Create(Path(), 0, storage.Ref()), eUnspecified);
  stranded.reset();
  EXPECT_EQ(Set(Open(), "k", "v"), sOk);
}

TEST_F(KeyValueStorageTest, FailsWithALibraryThatLacksAFunction) {
  const auto storage = Open();
  ASSERT_EQ(Set(storage, "k", "v"), sOk);
  // A null address stands for a function the loaded library doesn't have. The old address is kept,
  // because the binding serves the tests that follow as well.
  const auto blob = std::exchange(sqlite_loader::sqlite3_column_blob.address, nullptr);
  EXPECT_EQ(Get(storage, "k"), ResultCodeToText(eUnspecified));
  sqlite_loader::sqlite3_column_blob.address = blob;

  // This function is optional: without it a storage can still be opened and read.
  const auto notify = std::exchange(sqlite_loader::sqlite3_unlock_notify.address, nullptr);
  EXPECT_EQ(Get(Open(), "k"), "v");
  sqlite_loader::sqlite3_unlock_notify.address = notify;
}

TEST_F(KeyValueStorageTest, KeepsWhatIsSetAfterARefusedAllocation) {
  auto storage = Open();
  ASSERT_EQ(Set(storage, "k", "1"), sOk);
  // Without this function Add can't prepare its statement and fails halfway. If it left a
  // transaction open, the next Set would join it, report success and be rolled back on closing;
  // reading "2" through a new storage rules that out.
  const auto prepare = std::exchange(sqlite_loader::sqlite3_prepare_v2.address, nullptr);
  EXPECT_EQ(storage->Add(BytesOf("new"), BytesOf("v"), nullptr), eUnspecified);
  sqlite_loader::sqlite3_prepare_v2.address = prepare;
  EXPECT_EQ(Set(storage, "k", "2"), sOk);
  storage.reset();
  EXPECT_EQ(Get(Open(), "k"), "2");
}

// No file keeps such a mode; only a library that is built with another default tells one.
TEST_F(KeyValueStorageTest, RefusesAnUnknownJournalMode) {
  Open();
  // Every text column now reads "off", so the query for the journal mode gives neither of the
  // answers that are understood. The mode must be reported as invalid and not guessed.
  const auto text = std::exchange(sqlite_loader::sqlite3_column_text.address, [](auto*, int) {
    return reinterpret_cast<const unsigned char*>("off");
  });
  bool read_only = false;
  EXPECT_EQ(files_->GetReadOnlyMode(Path(), &read_only), eInvalidResult);
  sqlite_loader::sqlite3_column_text.address = text;
}

TEST_F(KeyValueStorageTest, KilledWritersLoseNothing) {
  ExpectKilledWritersLoseNothing(
      [&] {
        // The returned function owns its storage, which stays open as long as the function exists.
        // A write counts as done only if Set returned sOk; only those may be looked for
        // afterwards.
        return [storage = Open()](const std::string& key, const std::string& value) {
          return Set(storage, key, value) == sOk;
        };
      },
      [&] { return [storage = Open()](const std::string& key) { return Get(storage, key); }; });
  EXPECT_EQ(Sql(file_, "pragma integrity_check;"), "ok");
}

// Also when the two meet to the microsecond.
TEST_F(KeyValueStorageTest, IsNotDeletedWhileSomebodyOpensIt) {
  // Counted by the child processes and read by the test after they have run, hence the atomics in
  // the journal.
  struct Journal {
    std::atomic<int> deleted, stored, stranded, refused;
  };
  KilledProcesses<Journal> processes;
  Journal& journal = processes.journal();
  const auto open = [&] {
    ObjectPtr<IKeyValueStorage> storage;
    journal.refused += factory_->Create(Path(), 0, storage.Ref()) != sOk;
    return storage;
  };
  processes.Run(5, [&](int number) {
    while (number == 0) journal.deleted += files_->Delete(Path()) == sOk;
    while (number == 1) files_->SetReadOnlyMode(Path(), true);  // deletes the log, if it may
    // Opens and closes without pause from two threads, so that creation also races within one
    // process. The remaining processes store entries below.
    if (number == 2) {
      const std::jthread other([&] {
        for (;;) open();
      });
      for (;;) open();
    }
    for (;; usleep(2000)) {
      const auto storage = open();
      journal.stored += Set(storage, "k", "v") == sOk;
      // Linux appends " (deleted)" to the link of a descriptor whose file has lost its name. A
      // storage that holds one writes to a file which nobody can open again.
      for (const auto& file : fs::directory_iterator("/proc/self/fd")) {
        // A descriptor may be closed between being listed and being read; that gives an error code
        // here and an empty name, which doesn't count.
        std::error_code closed;
        const std::string held = read_symlink(file, closed);
        journal.stranded += held.starts_with(file_.string()) && held.ends_with(" (deleted)");
      }
    }
  });
  // The first two checks only prove that deletions and writes took place at all. The last two are
  // the rule: no storage on a deleted file and no creation refused.
  EXPECT_GT(journal.deleted, 0);
  EXPECT_GT(journal.stored, 0);
  EXPECT_EQ(journal.stranded, 0);
  EXPECT_EQ(journal.refused, 0);
}

// In a process of its own: SQLite's mutexes stay locked.
TEST_F(KeyValueStorageTest, SurvivesAFaultInsideSqlite) {
  const auto fault = [&] {
    const auto storage = Open(), other = Open(), unrelated = Open("u.kvdb");
    Set(storage, "k", "v");
    // The index of the log is mapped into memory; with its file cut to nothing, the next access
    // raises SIGBUS, which is signal 7 in the trace.
    fs::resize_file(file_.string() + "-shm", 0);
    // The storage that hit the fault fails, another one of the same file fails from its own thread
    // and doesn't hang, and a storage of a different file goes on working.
    const bool survived =
        Set(storage, "k", "w") == eUnspecified &&
        services_.tracer->Contains("Exception in SQLite: Exception code 7, (null)") &&
        std::async(std::launch::async, Set, other, "k", "w").get() == eUnspecified &&
        Set(unrelated, "k", "w") == sOk;
    // Leaves without running destructors, since closing the storages could wait for the locked
    // mutexes.
    _exit(survived ? 0 : 1);
  };
  EXPECT_EXIT(fault(), testing::ExitedWithCode(0), "");
  // A fault raised outside SQLite must still end the process, even after a storage has been
  // opened.
  EXPECT_DEATH((Open(), raise(SIGSEGV)), "");
}

TEST_F(KeyValueStorageTest, RaisesTheThreadsPriorityWhileItWorks) {
  // Acts as the control and as the scope it hands out. EndFreeze notes the thread's priority at
  // that moment, which tells whether it was put back before the scope ended.
  struct Control : Implements<IThreadPerformanceControl, IPerformanceRevertScope> {
    IObject* Reserved1(void*, void*) override { return nullptr; }
    IObject* Reserved2(void*, void*) override { return nullptr; }
    result_t EnterScenario(void*, IPerformanceScope**) override { return eNotImplemented; }
    result_t FreezeCurrentThread(IPerformanceRevertScope** out) override {
      return QueryInterface(IPerformanceRevertScope::Id, reinterpret_cast<void**>(out));
    }
    result_t EndFreeze() override {
      priorities.push_back(GetCurrentThreadIoPriority());
      return sOk;
    }
    std::vector<std::uint32_t> priorities;
  };
  // The storage asks the tracer for a buffer while it works, so this is a view of the priority
  // from inside the call. It refuses the buffer, and Set must cope with that.
  struct Probe : Implements<ITracer> {
    result_t GetBuffer(std::uint32_t, TraceBuffer*, std::uint32_t) override {
      priority = GetCurrentThreadIoPriority();
      return eNotSupported;
    }
    result_t Commit(char*, std::uint32_t) override { return sOk; }
    std::uint32_t priority = 0;
  };
  const auto control = MakeObject<Control>();
  const auto probe = MakeObject<Probe>();
  services_.locator->Set(ObjectPtr<ITracer>(probe));
  const auto storage = Open();
  for (const bool in_scenario : {false, true}) {
    if (in_scenario) services_.locator->Set(ObjectPtr<IThreadPerformanceControl>(control));
    // A thread of its own, so that the test's thread keeps its priority. It starts at 0, must be
    // at 2 during the work and back at 0 afterwards.
    std::thread([&] {
      ASSERT_EQ(SetThreadIoPriority(0), sOk);
      Set(storage, "k", "v");
      EXPECT_EQ(GetCurrentThreadIoPriority(), 0u);
    }).join();
    // Puts the probe back to 0, so that the second round can't pass on the first one's reading.
    EXPECT_EQ(std::exchange(probe->priority, 0), 2u);
  }
  // One entry, from the round with the control registered, and its 0 shows that the priority was
  // restored before EndFreeze.
  EXPECT_THAT(control->priorities, ElementsAre(0u));
}

TEST_F(KeyValueStorageTest, CopiesAFileIntoMemory) {
  auto on_disk = Open();
  Set(on_disk, "k", "v");
  bool read_only = true;
  // Copies the file once while a storage has it open and once when nobody does. Reading "v" again
  // in the second round shows that the first copy's change never reached the disk. The file is
  // found in read-only mode only after the copy made when it was free.
  for (const bool in_use : {true, false}) {
    if (!in_use) on_disk.reset();
    const auto copy = Open(
        "t.kvdb", IKeyValueStorageFactoryEx::kInMemory | IKeyValueStorageFactoryEx::kPersistentWal);
    EXPECT_EQ(Get(copy, "k"), "v");
    EXPECT_EQ(Set(copy, "k", "only in memory"), sOk);
    EXPECT_EQ(files_->GetReadOnlyMode(Path(), &read_only), sOk);
    EXPECT_EQ(read_only, !in_use);
  }
  EXPECT_EQ(files_->SetReadOnlyMode(Path(), false), sOk);
  // Leaving read-only mode puts the file back to a write-ahead log.
  EXPECT_EQ(Sql(file_, "pragma journal_mode;"), "wal");
  EXPECT_EQ(files_->SetReadOnlyMode(Path("missing"), false), eUnspecified);
}

TEST_F(KeyValueStorageTest, DeletesOnlyFilesThatNobodyHasOpen) {
  auto storage = Open("t.kvdb", IKeyValueStorageFactoryEx::kPersistentWal);
  Set(storage, "k", "v");
  // Use must be noticed by the file and not by its name: deletion through a link is refused too.
  // The link goes away again because the folder has to be empty later.
  fs::create_symlink(file_, folder_.path() / "link");
  EXPECT_EQ(files_->Delete(Path("link")), eSharingViolation);
  fs::remove(folder_.path() / "link");
  EXPECT_EQ(storage->Compact(), sOk);
  storage.reset();
  bool read_only = false;
  EXPECT_EQ(files_->GetReadOnlyMode(Path(), &read_only), sOk);
  // With this flag the log outlives the last storage, so Delete has to remove it as well.
  EXPECT_TRUE(fs::exists(file_.string() + "-wal"));
  EXPECT_EQ(files_->Delete(Path()), sOk);
  EXPECT_TRUE(fs::is_empty(folder_.path()));
  EXPECT_EQ(files_->Delete(Path()), eNotFound);

  Open();
  // A foreign connection that merely reads is enough to prevent deletion, and the refused attempt
  // must leave the file usable.
  const ForeignConnection reader(file_, "select * from storage;");
  EXPECT_EQ(files_->Delete(Path()), eSharingViolation);
  EXPECT_EQ(Set(Open(), "k", "v"), sOk);
}

TEST_F(KeyValueStorageTest, KeepsNamedStoragesInsideTheRootFolder) {
  const auto named = MakeIndexed(CLSID_KeyValueStorageFactoryWithSettings, "a/b");
  // Deleting a name that doesn't exist must not create the root folder on the way.
  EXPECT_EQ(named->Delete(u"name"), eNotFound);
  EXPECT_TRUE(fs::is_empty(folder_.path()));

  ObjectPtr<IKeyValueStorage> storage;
  using namespace std::string_view_literals;
  // The views carry their length, so the third name keeps its null character and what follows; as
  // a plain pointer it would end at "cut". Backslashes count as separators here, though Linux
  // allows them in names.
  for (const auto name : {u"../up"sv, u"x\\..\\..\\up"sv, u"cut\0off"sv}) {
    EXPECT_EQ(named->Create(wstring_t(name), storage.Ref()), eInvalidArgument);
    EXPECT_EQ(named->Delete(wstring_t(name)), eInvalidArgument);
  }
  // Two dots inside a name are harmless; only as a whole path component do they lead upwards. The
  // file is named after the entry with .kvdb added, in a root folder that is created on demand.
  EXPECT_EQ(named->Create(u"a..b", storage.Ref()), sOk);
  EXPECT_TRUE(fs::exists(folder_.path() / "a/b/a..b.kvdb"));
  storage.reset();
  EXPECT_EQ(named->Delete(u"a..b"), sOk);

  const auto settings = QueryInterfaceOrThrow<IKeyValueStorageFactorySettings>(named.get());
  IndexedKeyValueStorageFactorySettings current;
  EXPECT_EQ(settings->SetSettings({Path("c")}), sOk);
  EXPECT_EQ(settings->GetSettings(&current), sOk);
  EXPECT_EQ(current.storagesRootPath, Path("c"));
}

TEST_F(KeyValueStorageTest, ClosesASecuredFolderAtEachCreation) {
  const auto named = MakeIndexed(CLSID_SecuredKeyValueStorageFactoryWithSettings, "root");
  ObjectPtr<IKeyValueStorage> storage;
  for (int round = 0; round < 2; ++round) {
    // The second round starts with a folder opened to everybody, so Create must restrict an
    // existing folder again and not just a new one.
    EXPECT_EQ(named->Create(u"name", storage.Ref()), sOk);
    EXPECT_EQ(fs::status(folder_.path() / "root").permissions(), fs::perms::owner_all);
    fs::permissions(folder_.path() / "root", fs::perms::all);
  }
  // A plain file in place of the root folder makes creation fail.
  folder_.Write("file", "");
  EXPECT_EQ(MakeIndexed(CLSID_SecuredKeyValueStorageFactoryWithSettings, "file")
                ->Create(u"name", storage.Ref()),
            ePathNotFound);
  EXPECT_TRUE(services_.tracer->Contains(" (sys error: 3)"));

  fs::create_directory(folder_.path() / "another's");
  fs::permissions(folder_.path() / "another's", fs::perms(0755));
  // A root that is itself a link is refused, with or without a trailing slash, and the permissions
  // of the folder behind it stay at 0755. A link further up the path is accepted, as "link/own"
  // shows below.
  fs::create_directory_symlink("another's", folder_.path() / "link");
  for (const char* link : {"link", "link/"}) {
    EXPECT_EQ(MakeIndexed(CLSID_SecuredKeyValueStorageFactoryWithSettings, link)
                  ->Create(u"name", storage.Ref()),
              ePathNotFound);
    EXPECT_EQ(fs::status(folder_.path() / "another's").permissions(), fs::perms(0755));
  }
  EXPECT_EQ(MakeIndexed(CLSID_SecuredKeyValueStorageFactoryWithSettings, "link/own")
                ->Create(u"name", storage.Ref()),
            sOk);
}

TEST_F(KeyValueStorageTest, DataSourcesAskTheHostForTheirFactory) {
  using Sources = IKeyValueDataSourceFactory;
  ObjectPtr<IKeyValueStorage> storage;
  // Each call makes a new data source, which looks for its storage factory in the locator as it
  // stands at that time.
  const auto create = [&](std::uint32_t flags) {
    ObjectPtr<IKeyValueDataSource> source;
    Make<Sources>(CLSID_KeyValueDataSourceFactory)->CreateDataSource(Path(), flags, source.Ref());
    return source->CreateStorage(storage.Ref());
  };
  const auto factory = Make<IKeyValueStorageFactory>(CLSID_KeyValueStorageFactory);
  services_.locator->Set(factory);
  EXPECT_EQ(create(0), sOk);
  // Without a factory under the secured key, a secured storage isn't replaced by an ordinary one;
  // it fails. In memory it needs no such factory.
  EXPECT_EQ(create(Sources::kSecured), eNoInterface);
  ASSERT_EQ(create(Sources::kSecured | Sources::kInMemory), sOk);
  Set(storage, "k", "only in memory");

  services_.locator->Set(factory, Sources::kSecuredFactoryKey);
  ASSERT_EQ(create(Sources::kSecured), sOk);
  // The entry set in the in-memory storage didn't reach the file.
  EXPECT_EQ(Get(storage, "k"), "Not found");
  // Takes back both registrations, the plain one under key 0 and the secured one.
  for (const std::uint32_t key : {0u, Sources::kSecuredFactoryKey}) {
    services_.locator->Set(IKeyValueStorageFactory::Id, key, nullptr);
  }
}

// From now on the process can't write what it may only read, as root could.
bool BecomeOrdinaryOwnerOf(const fs::path& file) {
  using safe_sqlite3::Connection;
  Connection::Open(Connection::kInMemory, SQLITE_OPEN_READWRITE);  // loads SQLite as who we are
  // Without root nothing needs to change. As root, the folder and the file are handed over first,
  // because after setuid the process has no right to do so; the folder too, since deleting a file
  // needs write access to it. There is no way back, so call this in a child process.
  constexpr uid_t kNobody = 65534;
  return geteuid() != 0 || (chown(file.parent_path().c_str(), kNobody, kNobody) == 0 &&
                            chown(file.c_str(), kNobody, kNobody) == 0 && setuid(kNobody) == 0);
}

TEST_F(KeyValueStorageTest, FindsOthersThatUseAFileWhichItMayOnlyRead) {
  Set(Open(), "k", "v");
  std::optional<ForeignConnection> user(std::in_place, file_, "select * from storage;");
  // The second round repeats the deletion without the foreign user and must succeed, which shows
  // that the refusal came from the use and not from the missing right to write.
  for (const bool is_used : {true, false}) {
    if (!is_used) user.reset();
    const ChildProcess reader([&](auto answer) {
      if (!BecomeOrdinaryOwnerOf(file_)) answer(-1);
      // The file can now be opened for reading only, so a check for other users can't rely on an
      // exclusive lock, which needs a descriptor for writing.
      fs::permissions(file_, fs::perms::owner_read);
      bool read_only = false;
      files_->GetReadOnlyMode(Path(), &read_only);  // may leave the index of a log
      answer(files_->Delete(Path()));
    });
    EXPECT_EQ(reader.result(), is_used ? eSharingViolation : sOk);
  }
}

// Whose log a connection took for its own that had none left to open the old one's index.
TEST_F(KeyValueStorageTest, DeletingLeavesTheNextFileOfThatNameAlone) {
  ChildProcess([&](auto answer) {
    const auto storage = Open();
    answer(Set(storage, "k", "v"));
  });
  std::optional<ForeignConnection> next;
  {
    // The claim outlives the deletion and ends at the close of this block, when a new file of the
    // same name already exists. Its end must leave that file and its log alone.
    sqlite_loader::DatabaseClaim claim(Path());
    rlimit former;
    getrlimit(RLIMIT_NOFILE, &former);
    // dup returns the lowest free number. If that is 7, the limit becomes 8 and the process can
    // open one more descriptor, number 7, and then no other.
    const int free = dup(0);
    close(free);
    const rlimit one_more{.rlim_cur = static_cast<rlim_t>(free + 1), .rlim_max = former.rlim_max};
    setrlimit(RLIMIT_NOFILE, &one_more);
    EXPECT_EQ(claim.Delete(), sOk);
    // Lifted before the foreign connection is made, which needs descriptors of its own.
    setrlimit(RLIMIT_NOFILE, &former);
    next.emplace(file_, "pragma journal_mode = wal; create table next (a);");
  }
  EXPECT_EQ(Sql(file_, "select count(*) from next;"), "0");
}

TEST_F(KeyValueStorageTest, DeletesNoFileInUseForWantOfDescriptors) {
  Set(Open(), "k", "v");
  const ForeignConnection user(file_, "select * from storage;");
  const ChildProcess poor([&](auto answer) {
    // Done while descriptors are still plentiful; under the limits below the library might fail to
    // load and the test would show nothing.
    files_->Delete(Path());  // loads SQLite
    const int next = dup(0);
    close(next);
    // Allows from none to five further descriptors, so that deletion runs short at a different
    // step each time. In none of these cases may it take the failure to look for users as proof
    // that there are none.
    for (int more = 0; more < 6; ++more) {
      const rlimit limit{.rlim_cur = static_cast<rlim_t>(next + more), .rlim_max = 1024};
      setrlimit(RLIMIT_NOFILE, &limit);
      files_->Delete(Path());
    }
    answer(exists(file_));
  });
  EXPECT_TRUE(poor.result());
}

// The connections of a process share a file's locks, and those for writing need the right to write.
TEST(SqliteConnectionTest, WritesAFileThatAnotherOneCouldOnlyReadWhenItWasOpened) {
  using safe_sqlite3::Connection;
  const TemporaryFolder folder;
  const fs::path file = folder.path() / "t.db";
  Sql(file, "create table t(a);");
  ChildProcess user([&](auto answer) {
    if (!BecomeOrdinaryOwnerOf(file)) answer(-1);
    fs::permissions(file, fs::perms::owner_read);
    // Opened while the file can't be written, and kept open until the end. The query makes it use
    // the file before the permissions change, so the writer must not be left with the reader's
    // read-only descriptor for its locks.
    const auto reader = Connection::Open(file.u16string(), SQLITE_OPEN_READONLY);
    if (reader->Execute("select * from t") != SQLITE_OK) answer(-2);
    fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write);
    const auto writer = Connection::Open(file.u16string(), SQLITE_OPEN_READWRITE);
    answer(writer->Execute("insert into t values(1)").result);
  });
  EXPECT_EQ(user.result(), SQLITE_OK);
}

}  // namespace
}  // namespace data_storage
