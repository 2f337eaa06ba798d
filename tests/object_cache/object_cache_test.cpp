/*
 * Tests caches that keep values under keys for a limited time, in an SQLite file or in a report
 * database that is faked here. The fixture puts a timer, a report and the other services into a
 * locator, from which the caches are created; the timer runs its task only when a test fires it,
 * so trimming happens at a known point. Many tests look at or spoil the file from outside, through
 * a shell, a second connection or other processes. Their common rule is that a damaged file is
 * replaced, while locks, failed reads or a full disk must cost no records.
 */
#include <optional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <oxu/runtime/get_interface.h>
#include <oxu/threading/timer.h>

#include "object_cache/expiring_caches.h"
#include "object_cache/objects_cache.h"
#include "object_cache/report/varnel_report_db.h"
#include "object_cache/sqlite/sql_table.h"
#include "sqlite_loader/connection.h"
#include "support/processes.h"
#include "support/small_disk.h"
#include "support/sqlite/failing_reads.h"
#include "support/sqlite/killed_writers.h"
#include "support/sqlite/shell.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "support/varnel/fake_report.h"

namespace oxu::object_cache {
namespace {

using testing::ElementsAre;
using testing::Pair;
namespace fs = std::filesystem;

// Lifetimes are given to the caches in ticks; the delays of the timer are a different unit.
constexpr std::uint64_t kHour = 3600 * kTicksPerSecond;

// Holds one task, which runs when the test says so.
class ManualTimer : public Implements<ITimer> {
 public:
  result_t Set(IRunnable* runnable, duration_t delay) override {
    // Keeps a reference, so the task stays alive until it is fired or cancelled. A second Set
    // replaces the first.
    task = ObjectPtr(runnable);
    delays.push_back(delay);
    return sOk;
  }
  result_t SetRepeating(IRunnable*, duration_t, duration_t) override { return eNotImplemented; }
  result_t SetPeriodic(IRunnable*, duration_t) override { return eNotImplemented; }
  result_t Cancel(IRunnable*) override { return eNotImplemented; }
  result_t CancelAndWait(IRunnable*) override {
    // sFalse tells the caller that nothing was pending, either because no task was set or because
    // it has run already.
    return std::exchange(task, nullptr) ? sOk : sFalse;
  }

  // The task is taken out before it runs. If it sets the timer again, that new task would
  // otherwise be cleared afterwards. There has to be a task when this is called.
  result_t Fire() { return std::exchange(task, nullptr)->Run(nullptr); }

  ObjectPtr<IRunnable> task;
  std::vector<duration_t> delays;
};

// Holds the cache under test with everything it depends on. Tests change settings_, call Open, and
// may open the same file again to see what has been kept.
class CacheTest : public testing::Test {
 protected:
  // The services must be in the locator before a cache is created, because creating one already
  // looks for them.
  CacheTest() {
    services_.locator->Set(ObjectPtr<ITimer>(timer_));
    services_.locator->Set(ObjectPtr<IGRootProvider>(root_));
    AddReportPlugin(*root_, store_);
  }

  result_t Open() {
    // Lets go of the former cache first. Otherwise both would have the file open, and the old one
    // would count as another user of it.
    cache_.reset();
    try {
      cache_ = CreateCache(settings_, services_.locator.get());
      return sOk;
    } catch (const exception& error) {
      // Turns the exception into its code, so a refused opening can be compared like any other
      // result.
      return error.GetResultCode();
    }
  }

  result_t Set(std::string_view key, std::string_view value, std::uint64_t time_to_live = kHour) {
    return cache_->Set(BytesOf(key), BytesOf(value), time_to_live);
  }

  // The value, or the text of the failure.
  std::string Get(std::string_view key) {
    // Starts with something in it, so that an empty value proves the cache has replaced the
    // content and not just left it.
    Buffer value{1};
    const result_t result = cache_->Get(BytesOf(key), &value, &time_left_);
    return result == sOk ? TextOfBytes(value) : std::string(ResultCodeToText(result));
  }

  ObjectPtr<IExpiringObjectsCache> Make(IObject* (*create)(const ConstructionContext&)) {
    // The factory hands over a pointer that already owns a reference. Adopt takes it over without
    // adding one, which would leak the object.
    const auto object = ObjectPtr<IObject>::Adopt(create({services_.locator.get()}));
    return QueryInterfaceOrThrow<IExpiringObjectsCache>(object.get());
  }

  varnel::ReportStore store_;
  const ObjectPtr<varnel::FakeRoot> root_ = MakeObject<varnel::FakeRoot>();
  const ObjectPtr<ManualTimer> timer_ = MakeObject<ManualTimer>();
  TestServices services_;
  TemporaryFolder folder_;
  // The same path as dbPath below, once in UTF-8 and once in UTF-16. The letter ä makes sure that
  // the cache converts it properly; if not, the tests would look at a different file.
  const fs::path file_ = folder_.path() / "d\xC3\xA4ta" / "cache.db";
  ObjectsCacheSettings settings_{.cacheType = ObjectsCacheSettings::kSqlite,
                                 .dbPath = wstring_t(folder_.Name("") + u"d\u00E4ta/cache.db"),
                                 .useWal = true,
                                 .closeOnRelease = true};
  // Declared after the services and the folder, so it is destroyed before them and has let go of
  // its file when the folder is removed.
  ObjectPtr<IObjectsCache> cache_;
  std::uint64_t time_left_ = 0;
};

TEST_F(CacheTest, EveryKindKeepsValuesWithTheirTimes) {
  // The pairs are a cacheType and useWal, so the same steps run on SQLite with and without a log,
  // and on the report.
  for (const auto& [type, wal] : {std::pair(1u, false), {1u, true}, {0u, false}}) {
    SCOPED_TRACE(testing::Message() << type << wal);
    settings_.cacheType = type;
    settings_.useWal = wal;
    fs::remove_all(file_.parent_path());
    ASSERT_EQ(Open(), sOk);
    EXPECT_EQ(cache_->Set({}), sOk);
    // Two limits of the lifetime. With 0 the record is out of date at once but can still be read,
    // with no time left. UINT64_MAX must not wrap around when the present time is added, or the
    // record would be long expired. The second entry also has an empty key, which is valid.
    EXPECT_EQ(cache_->Set({{BytesOf("old"), BytesOf("v"), 0}, {{}, {}, UINT64_MAX}}), sOk);
    EXPECT_EQ(cache_->Delete(BytesOf("absent")), eNotFound);
    EXPECT_EQ(Set("new", "first", 0), sOk);
    // Replaces the value and its time. The count below is therefore 3: "old", the empty key and
    // "new".
    EXPECT_EQ(Set("new", "second"), sOk);

    EXPECT_EQ(Get("new"), "second");
    // Allows a minute for the time that passes between Set and Get.
    EXPECT_NEAR(time_left_, kHour, kHour / 60);
    EXPECT_EQ(Get("old"), "v");
    EXPECT_EQ(time_left_, 0u);
    EXPECT_EQ(Get(""), "");
    EXPECT_GT(time_left_, kHour);
    std::uint64_t count = 0;
    EXPECT_EQ(cache_->GetCount(&count), sOk);
    EXPECT_EQ(count, 3u);

    EXPECT_EQ(cache_->Delete(BytesOf("new")), sOk);
    EXPECT_EQ(Get("new"), "Not found");
    EXPECT_EQ(Set("new", "again"), sOk);
    EXPECT_EQ(Get("new"), "again");
    cache_.reset();
  }
}

TEST_F(CacheTest, NeedsAPathAndATimer) {
  services_.locator->Set(ITimer::Id, 0, nullptr);
  EXPECT_EQ(Open(), eNoInterface);
  // The timer is still missing, yet the error changes: an empty path is noticed before the
  // services are looked for. The report needs a path just as much.
  settings_.dbPath.clear();
  EXPECT_EQ(Open(), eInvalidArgument);
  settings_.cacheType = ObjectsCacheSettings::kReportDb;
  EXPECT_EQ(Open(), eInvalidArgument);
}

TEST_F(CacheTest, HasTheSchemaOfExistingFiles) {
  ASSERT_EQ(Open(), sOk);
  // Compares the statements letter for letter, as files made earlier have to stay usable. The 2
  // stands for incremental vacuum, which lets the file shrink after records are deleted.
  EXPECT_EQ(Sql(file_, "select sql from sqlite_master; pragma auto_vacuum; pragma journal_mode;"),
            R"(CREATE TABLE "Data" ("key" blob not null,"value" blob not null,)"
            R"("expirationTime" integer not null,"insertionTime" integer not null))"
            "\n"
            R"(CREATE UNIQUE INDEX "key_index" on "Data"("key"))"
            "\n2\nwal");
}

TEST_F(CacheTest, OpensAFileOfFormerVersions) {
  fs::create_directories(file_.parent_path());
  // Builds the file by hand, without the cache, so that a change of the cache's own schema can't
  // go unnoticed. The expiration lies 4 * 10^16 ticks after the insertion, so the record still
  // counts as current.
  Sql(file_, R"(
    PRAGMA auto_vacuum = INCREMENTAL;
    PRAGMA journal_mode = WAL;
    CREATE TABLE "Data" ("key" blob not null,"value" blob not null,
      "expirationTime" integer not null,"insertionTime" integer not null);
    INSERT INTO Data VALUES(X'6b6579',X'76616c7565',174428401031472306,134428401031472306);
    CREATE UNIQUE INDEX "key_index" on "Data"("key");)");
  ASSERT_EQ(Open(), sOk);
  EXPECT_EQ(Get("key"), "value");
  EXPECT_GT(time_left_, kHour);
  EXPECT_EQ(Set("key", "new"), sOk);
  EXPECT_EQ(Sql(file_, "select value from Data;"), "new");
}

TEST(SqlTableTest, DescribesOtherTablesTheSameWay) {
  using norvane::sqlite_wrappers::SqlTable;
  const SqlTable table{"T",
                       {{"a", SqlTable::Column::kInteger}, {"b", SqlTable::Column::kBytes}},
                       {{"", {"a"}}, {"i", {"a", "b"}}}};
  // Columns passed here become the primary key, and the extra text goes in behind it as a
  // constraint.
  EXPECT_EQ(table.CreateTable({"a", "b"}, "check(a)"),
            R"(create table if not exists "T" ("a" integer not null,"b" blob not null,)"
            R"(primary key("a","b"),check(a));)");
  EXPECT_EQ(table.CreateIndexes(), R"(create index if not exists "i" on "T"("a","b");)");
  EXPECT_EQ(table.Insert(SqlTable::kIgnore),
            R"(insert or ignore into "T" ("a","b") values (?,?);)");
  // A condition without an operator means "=", and several are joined by AND.
  EXPECT_EQ(table.Select({"b"}, {{"a", SqlTable::Condition::kLess}, {"b"}}),
            R"(select "b" from "T"  where "a" < ? AND "b" = ?;)");
  // Without conditions there is no "where", so the statement empties the table.
  EXPECT_EQ(table.Delete({}), R"(delete from "T" ;)");
}

TEST_F(CacheTest, TrimsTheOldestRecords) {
  const struct {
    int records;
    int aged;
    std::optional<std::uint64_t> records_limit;
    std::optional<std::uint32_t> megabytes;
    int size;
    int least_left;
    int most_left;
  } kCases[] = {
      {5'000, 0, 5'000, {}, 110, 5'000, 5'000},
      {5'001, 0, 5'000, 1, 110, 4'500, 4'500},
      {5'001, 1'200, 5'000, {}, 110, 3'801, 3'801},
      {5'001, 300, 5'000, {}, 110, 4'500, 4'500},
      {15'000, 0, {}, 2, 110, 12'000, 13'400},  // a little too large
      {50'000, 0, {}, 2, 110, 12'000, 13'400},  // much too large
      {350, 0, {}, 3, 10'000, 250, 290},        // large records
  };
  // A limit that is exceeded is undercut by a tenth: 5,001 records with a limit of 5,000 leave
  // 4,500. Exactly 5,000 stay untouched. With 1,200 aged records 3,801 are left after those are
  // gone, already below 4,500, so nothing else goes. With 300 aged ones 4,701 would be left, and
  // the trimming goes on to 4,500.
  for (const auto& c : kCases) {
    settings_.recordsLimit = c.records_limit;
    settings_.sizeLimitMb = c.megabytes;
    settings_.dayLimit = 30;
    ASSERT_EQ(Open(), sOk);
    // Opening and closing just creates the file with its schema. The shell fills it next, much
    // faster than Set, and must not find the cache at work.
    cache_.reset();
    // The number of a row is also its age in the order of insertion. Aged rows get the insertion
    // time 0 and fall under the limit of 30 days; the others get a time far in the future. Vacuum
    // removes free pages, so the size measured next is that of the records alone.
    Sql(file_, "delete from Data; insert into Data select value, zeroblob(" +
                   std::to_string(c.size) + "), 0, iif(value <= " + std::to_string(c.aged) +
                   ", 0, 1 << 62) from generate_series(1, " + std::to_string(c.records) +
                   "); vacuum;");
    const auto size = fs::file_size(file_);
    ASSERT_EQ(Open(), sOk);
    // Opening doesn't trim by itself; it sets the timer, and the work is done in its task.
    EXPECT_EQ(timer_->Fire(), sOk);
    cache_.reset();

    const int left = std::stoi(Sql(file_, "select count(*) from Data;"));
    EXPECT_THAT(left, testing::AllOf(testing::Ge(c.least_left), testing::Le(c.most_left)));
    // The rows that are left must be the last ones without a gap. With 4,500 of 5,001 left, the
    // lowest number is 502.
    EXPECT_EQ(Sql(file_, "select min(rowid) from Data;"), std::to_string(c.records - left + 1));
    // Deleting rows only frees pages inside the file. It must get smaller exactly when something
    // was trimmed, and this is measured after closing, when the log has been written back.
    EXPECT_EQ(fs::file_size(file_) < size, left < c.records);
  }
}

// The trimming itself fills the log.
TEST_F(CacheTest, AnIdleCacheIsTrimmedOnce) {
  settings_.sizeLimitMb = 10;
  ASSERT_EQ(Open(), sOk);
  const std::string value(1000, 'v');
  vector_t<CacheEntry> entries;
  std::vector<std::string> keys;
  // All keys are in place before entries are made from them, as growing the vector moves its
  // strings.
  for (int i = 0; i < 30'000; ++i) keys.push_back(std::to_string(i));
  for (const std::string& key : keys) {
    entries.push_back({BytesOf(key), BytesOf(value), kHour});
  }
  ASSERT_EQ(cache_->Set(entries), sOk);
  std::uint64_t left[3] = {};
  // About 30 MB go in against a limit of 10. The first run does the work, and the next two must
  // find nothing to do. If they counted the log that the first one filled, they would delete still
  // more.
  for (std::uint64_t& count : left) {
    EXPECT_EQ(timer_->Fire(), sOk);
    EXPECT_EQ(cache_->GetCount(&count), sOk);
  }
  EXPECT_GT(left[0], 5'000u);
  EXPECT_LT(left[0], 10'000u);
  EXPECT_THAT(left, testing::Each(left[0]));
  // The log counts towards the space in use, so it has to be cut down as well and not just emptied
  // of meaning.
  EXPECT_LT(fs::file_size(file_) + fs::file_size(file_.string() + "-wal"), 11u << 20);
}

TEST_F(CacheTest, ProcessesThatTrimItAtOnceLeaveWhatOneWould) {
  constexpr int kProcesses = 5;
  struct Journal {
    std::atomic<int> ready;
  };
  // The limit of 300 leads to 270 records. A process that decided on 500 records before it got the
  // lock and then deleted its 230 regardless would cut the rest again, down to 40 for two of them.
  settings_.recordsLimit = 300;
  ASSERT_EQ(Open(), sOk);
  cache_.reset();
  Sql(file_, "insert into Data select value, 'v', 0, 1 << 62 from generate_series(1, 500);");
  KilledProcesses<Journal> processes;
  processes.RunToTheEnd(kProcesses, [&](int number) {
    std::atomic<int>& ready = processes.journal().ready;
    // Processes meet through a counter in memory they share. Waiting by sleeping is enough, since
    // they don't depend on the order among themselves.
    const auto wait_for = [&](int count) {
      while (ready < count) usleep(100);
    };
    if (number != 0) Open();                  // which would wait for the writer
    std::optional<ForeignConnection> writer;  // all others come while it is at work
    if (number == 0) {
      // The lock is taken once the four others have opened their caches, because opening needs to
      // write as well.
      wait_for(kProcesses - 1);
      writer.emplace(file_, "begin immediate;");
    }
    // Raised after the lock is held. When the count reaches five, the others fire their timers and
    // all run into it; it goes when the writer is destroyed at the end of this function.
    ++ready;
    wait_for(kProcesses);
    if (number != 0) timer_->Fire();
  });
  EXPECT_EQ(Sql(file_, "select count(*) from Data;"), "270");
}

// A reader keeps what the trimming writes in the log.
TEST_F(CacheTest, IsTrimmedNoFurtherWhileAnotherProcessReads) {
  settings_.sizeLimitMb = 10;
  ASSERT_EQ(Open(), sOk);
  Sql(file_,
      "insert into Data select value, zeroblob(1000), 0, 1 << 62"
      " from generate_series(1, 30000);");
  // The open transaction holds on to an old state, so the log can't be reused or shortened. The
  // size on disk stays large although records are gone, and the trimming must not take that as a
  // reason to go on.
  const ForeignConnection reader(file_, "begin; select count(*) from Data;");
  EXPECT_EQ(timer_->Fire(), sOk);
  std::uint64_t left = 0;
  EXPECT_EQ(cache_->GetCount(&left), sOk);
  EXPECT_GT(left, 5'000u);
  EXPECT_LT(left, 10'000u);
}

TEST_F(CacheTest, ChangesBringTheCheckForwardAndNeverPutItOff) {
  ASSERT_EQ(Open(), sOk);
  Get("k");
  Set("k", "1");
  Set("k", "2");
  timer_->Fire();
  Set("k", "3");
  // In milliseconds: 15 minutes after opening, 5 after the first change. Get sets nothing, and
  // neither does the second change, or steady writing would put the check off for ever. After a
  // check it starts again with 15 minutes.
  EXPECT_THAT(timer_->delays, ElementsAre(900'000, 300'000, 900'000, 300'000));

  // Stands for a timer that has already begun to run the task when the cache goes away. The task
  // outlives the cache and must then do nothing and succeed.
  const ObjectPtr<IRunnable> late = timer_->task;
  cache_.reset();
  EXPECT_FALSE(timer_->task);
  EXPECT_EQ(late->Run(nullptr), sOk);
}

TEST_F(CacheTest, StartsAnewWhenTheFileIsOfNoUse) {
  // Three ways to be of no use: the first page, a page further in, and a sound file without its
  // table. They call for different ways of noticing, on opening or at the first use.
  const std::function<void()> kDamages[] = {
      [&] { DamagePage(file_, 1); },
      [&] { DamagePage(file_, 3); },
      [&] { Sql(file_, "drop table Data;"); },
  };
  ASSERT_EQ(Open(), sOk);
  for (const auto& damage : kDamages) {
    Set("old", "v");
    cache_.reset();
    damage();
    ASSERT_EQ(Open(), sOk);
    EXPECT_EQ(Set("new", "v"), sOk);
    // Just "new" may be there. If "old" were left as well, the file would have been used on and
    // not replaced.
    EXPECT_EQ(Sql(file_, "select key from Data;"), "new");
  }
}

// Or it would grow for good: the record can't be deleted.
TEST_F(CacheTest, StartsAnewWhenTheIndexLacksARecord) {
  settings_.recordsLimit = 1;
  ASSERT_EQ(Open(), sOk);
  Set("old", "v");
  // Closing writes the log back into the file; before that the bytes searched for below might not
  // be in it.
  cache_.reset();
  const std::string name = fs::relative(file_, folder_.path());
  std::string bytes = folder_.Read(name);
  // Changes one copy of the key to another of the same length, so nothing moves and the pages stay
  // readable. Table and index now disagree about the record.
  folder_.Write(name, bytes.replace(bytes.rfind("old"), 3, "odd"));
  ASSERT_EQ(Open(), sOk);
  // Makes two records with a limit of one. The check has to delete the old one, fails to find it
  // by its key and must replace the file.
  Set("new", "v");
  timer_->Fire();
  std::uint64_t count = 0;
  EXPECT_EQ(cache_->GetCount(&count), sOk);
  EXPECT_LE(count, 1u);
}

// Or the check would never end.
TEST_F(CacheTest, StartsAnewWhenTheTableLacksRecords) {
  settings_.recordsLimit = 1;
  ASSERT_EQ(Open(), sOk);
  Set("old", "v");
  Set("older", "v");
  cache_.reset();
  // Points the table at the root page of a new, empty one, while the index still lists both
  // records. Counting through the index then gives two for ever, although there is nothing to
  // delete. The entry of the helper table is removed, so two tables don't share a page.
  Sql(file_,
      ".dbconfig defensive off\npragma writable_schema = on; create table empty (a);"
      "update sqlite_master set rootpage = (select max(rootpage) from sqlite_master)"
      " where name = 'Data'; delete from sqlite_master where name = 'empty';");
  ASSERT_EQ(Open(), sOk);
  EXPECT_EQ(timer_->Fire(), sOk);
  EXPECT_EQ(Set("new", "v"), sOk);
  // Checks the whole file, as the new record could also be read from one that is still
  // inconsistent.
  EXPECT_EQ(Sql(file_, "pragma integrity_check; select key from Data;"), "ok\nnew");
}

TEST_F(CacheTest, DoesNotRepairUnderAnotherProcess) {
  ASSERT_EQ(Open(), sOk);
  // Drops the table and keeps the file open. The cache then finds a file of no use that it can't
  // remove, so Set fails and the reason goes to the tracer.
  std::optional<ForeignConnection> other(std::in_place, file_, "drop table Data;");
  EXPECT_EQ(Set("k", "v"), eUnspecified);
  EXPECT_TRUE(services_.tracer->Contains("Failed to remove database, error = 0x80010104"));
  other.reset();
  // The same cache recovers by itself once the other connection is closed; it needn't be opened
  // again.
  EXPECT_EQ(Set("k", "v"), sOk);
}

TEST_F(CacheTest, ALockOfAnotherProcessIsNoDamage) {
  ASSERT_EQ(Open(), sOk);
  Set("k", "v");
  {
    const ForeignConnection lock(file_, "begin immediate;");
    // Opening has to write and so fails under the lock. The file must not be taken for a damaged
    // one, which the record read afterwards proves.
    EXPECT_TRUE(Failed(Open()));
  }
  ASSERT_EQ(Open(), sOk);
  EXPECT_EQ(Get("k"), "v");
}

TEST_F(CacheTest, UsesAFileThatAnotherCacheHasOnlyBegun) {
  fs::create_directories(file_.parent_path());
  const auto other =
      safe_sqlite3::Connection::Open(settings_.dbPath, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
  // Leaves a file in WAL mode that has no table yet, as a second process finds it when the first
  // is just setting it up. It must be completed and not removed, since the other connection is
  // still open.
  ASSERT_EQ(other->Execute("pragma journal_mode = wal;").result, SQLITE_OK);
  settings_.useWal = true;
  ASSERT_EQ(Open(), sOk);
  EXPECT_EQ(Set("k", "v"), sOk);
  EXPECT_EQ(Get("k"), "v");
}

TEST_F(CacheTest, ALibraryThatLacksAFunctionIsNoDamage) {
  ASSERT_EQ(Open(), sOk);
  ASSERT_EQ(Set("old", "v"), sOk);
  // Empties the pointer through which the SQLite function is called, as if the library didn't
  // export it. It is put back before the next call, because the pointer is shared by the whole
  // process.
  const auto bind = std::exchange(sqlite_loader::sqlite3_bind_int64.address, nullptr);
  EXPECT_TRUE(Failed(Set("new", "v")));
  sqlite_loader::sqlite3_bind_int64.address = bind;
  EXPECT_EQ(Get("old"), "v");
}

TEST_F(CacheTest, AFailedReadIsNoDamage) {
  ASSERT_EQ(Open(), sOk);
  const std::string value(300, 'v');
  for (int i = 0; i < 100; ++i) Set(std::to_string(i), value);
  for (const bool for_good : {false, true}) {
    bool have_failed = true;
    // Lets the first read fail, then the second and so on, until a run gets through without
    // reaching the failing one. So each read of opening and getting fails once, first as a single
    // failure and then for good.
    for (int number = 1; have_failed; ++number) {
      // Closes the cache of the last round before failures are set up, so that the count starts
      // with the opening.
      cache_.reset();
      const FailingReads reads(number, for_good);
      // Opening and reading may fail here. What matters is the count at the end, taken when reads
      // work again: all 100 records must be there.
      if (Open() == sOk) {
        for (const char* key : {"0", "50", "99"}) Get(key);
      }
      have_failed = reads.have_failed();
    }
    EXPECT_EQ(Sql(file_, "select count(*) from Data;"), "100");
  }
}

TEST_F(CacheTest, AFullDiskIsNoDamage) {
  const SmallDisk disk(folder_.path());
  // Mounting needs rights that a test may not have, so its absence is no failure.
  if (!disk.mounted()) GTEST_SKIP() << "Needs the right to mount";
  ASSERT_EQ(Open(), sOk);
  Set("old", "v");
  disk.Fill();
  const std::string large(100'000, 'x');
  // Both entries go in together or not at all. The small one might have fitted, but the large one
  // can't, so at the end neither may be found.
  EXPECT_EQ(cache_->Set({{BytesOf("small"), {}}, {BytesOf("large"), BytesOf(large)}}),
            eUnspecified);
  cache_.reset();
  // Closing removes the log and gives its space back. It is filled again, so that opening meets a
  // full disk too.
  disk.Fill();
  EXPECT_TRUE(Failed(Open()));

  disk.Free();
  ASSERT_EQ(Open(), sOk);
  EXPECT_EQ(Get("old"), "v");
  EXPECT_EQ(Get("small"), "Not found");
}

TEST_F(CacheTest, KilledProcessesLoseNothing) {
  ExpectKilledWritersLoseNothing(
      [&] {
        // Opens the cache once when the writer is made, and the function returned uses it for
        // every record. If opening failed, each write reports failure, so no record is counted as
        // stored.
        return [this, opened = Open()](const std::string& key, const std::string& value) {
          return opened == sOk && Set(key, value) == sOk;
        };
      },
      [&] {
        EXPECT_EQ(Open(), sOk);
        return [this](const std::string& key) { return Get(key); };
      });
}

TEST_F(CacheTest, ProcessesThatStartOnADamagedFileKeepEachOthersRecords) {
  constexpr int kProcesses = 6;
  struct Journal {
    std::atomic<int> ready, refused;
  };
  for (int round = 0; round < 10; ++round) {
    fs::create_directories(file_.parent_path());
    // The temporary stream is closed at the end of the statement, so the junk is on disk before
    // the processes start.
    std::ofstream(file_) << std::string(20'000, 'J');
    KilledProcesses<Journal> processes;
    Journal& journal = processes.journal();
    processes.RunToTheEnd(kProcesses, [&](int number) {
      // Each process reports itself and waits for the rest, so all of them find the damage at
      // about the same moment.
      for (++journal.ready; journal.ready < kProcesses;) usleep(100);
      // Counts a process when it can't open the cache or store its record; neither may happen,
      // even while another one is replacing the file.
      journal.refused += Open() != sOk || Set(std::to_string(number), "v") != sOk;
    });
    EXPECT_EQ(journal.refused, 0);
    ASSERT_EQ(Open(), sOk);
    // Every record must be there. A process that removed the file after another had already
    // renewed it would take that one's record along.
    for (int i = 0; i < kProcesses; ++i) EXPECT_EQ(Get(std::to_string(i)), "v");
    cache_.reset();
  }
}

TEST_F(CacheTest, AbandonsItsConnectionWhenAskedTo) {
  settings_.closeOnRelease = false;
  ASSERT_EQ(Open(), sOk);
  cache_.reset();
  // A proper close of the last connection deletes the log. That it is still there shows that the
  // connection was left open.
  EXPECT_TRUE(fs::exists(file_.string() + "-wal"));
}

TEST_F(CacheTest, RollbackInfoCacheOpensItsFileAtTheFirstUseThatCan) {
  const auto cache = Make(CreateRollbackInfoObjectsCache);
  const std::uint32_t kSecond = 1, kMinute = 60;
  services_.locator->Set(IEnvironment::Id, 0, nullptr);
  // The cache can be created without an environment; the folder is first needed here. The failure
  // must not stick, as the same object has to work once the service is there.
  EXPECT_EQ(cache->Set(BytesOf("k"), BytesOf("v"), &kMinute), eNoInterface);

  services_.locator->Set(ObjectPtr<IEnvironment>(services_.environment));
  services_.environment->Set(u"DataFolder", folder_.Name(""));
  Buffer value;
  EXPECT_EQ(cache->Set(BytesOf("k"), BytesOf("v"), &kMinute), sOk);
  EXPECT_EQ(cache->Get(BytesOf("k"), &value), sOk);
  EXPECT_EQ(cache->Set(BytesOf("k"), BytesOf("w"), &kSecond), sOk);
  // An expired record isn't hidden: the result is sExpired, and the value is delivered all the
  // same.
  EXPECT_EQ(cache->Get(BytesOf("k"), &value), sExpired);
  EXPECT_EQ(TextOfBytes(value), "w");
  EXPECT_EQ(cache->Delete(BytesOf("k")), sOk);
  EXPECT_EQ(cache->Delete(BytesOf("k")), eNotFound);
  EXPECT_TRUE(fs::exists(folder_.path() / "antimalware_rollback_info_cache.db"));
}

TEST_F(CacheTest, OrixCachesShareTheReportUntilTheLastOneGoes) {
  auto first = Make(CreateOrixObjectsCache), second = Make(CreateOrixObjectsCache);
  const std::uint32_t kNone = 0, kMinute = 60;
  Buffer value;
  EXPECT_EQ(first->Set(BytesOf("k"), BytesOf("v"), &kMinute), sOk);
  EXPECT_EQ(second->Get(BytesOf("k"), &value), sOk);
  // The limits are 30 MiB, 30 days in seconds and a million records.
  EXPECT_THAT(store_.databases[store_.names.at(u"NorvaneOrixCache")].limits,
              ElementsAre(Pair(1, 31'457'280), Pair(2, 2'592'000), Pair(3, 1'000'000)));
  // The report stays open as long as one cache uses it. After the last one has gone, nothing may
  // be left below the root.
  first.reset();
  EXPECT_EQ(second->Set(BytesOf("k"), BytesOf("v"), &kNone), sOk);
  EXPECT_EQ(second->Get(BytesOf("k"), &value), sExpired);
  second.reset();
  EXPECT_TRUE(root_->children.empty());

  varnel::cObject* of_host = nullptr;
  // The host has a report of its own this time. The cache joins it and must leave it open
  // afterwards, so one child remains.
  root_->sysCreateObject(&of_host, varnel::IID_REPORT, varnel::PID_REPORT, 0);
  EXPECT_EQ(Make(CreateOrixObjectsCache)->Delete(BytesOf("k")), sOk);
  EXPECT_EQ(root_->children.size(), 1u);

  services_.locator->Set(IGRootProvider::Id, 0, nullptr);
  // Unlike the environment of the rollback cache, the provider is needed when the object is made.
  EXPECT_THROW(Make(CreateOrixObjectsCache), exception);
}

TEST_F(CacheTest, CleansTheFolderOfACorruptReport) {
  fs::create_directories(folder_.path() / "DataBase/database");
  fs::create_directories(folder_.path() / "other/Database");
  // The link leads out of the report's folders to "other", whose name "Database" would otherwise
  // invite cleaning. Nothing behind it may be deleted.
  fs::create_directory_symlink("../../other", folder_.path() / "DataBase/database/Database");
  // Files of the report are kept by their extension in either case; "rpt" without a dot has none
  // and goes. Cleaning reaches into the nested database folders but not into "other".
  const std::pair<const char*, bool> kFilesAndKept[] = {
      {"a.RPT", true},           {"b.dat", false},      {"rpt", false},
      {"DataBase/c.tmp", false}, {"other/d.dat", true}, {"DataBase/database/e", false},
      {"other/Database/f", true}};
  for (const auto& file : kFilesAndKept) folder_.Write(file.first, "");
  const auto cache = Make(CreateOrixObjectsCache);

  const fs::path former = fs::current_path();
  // Makes the folder the current one. If an empty or relative setting were used for cleaning, it
  // would hit these files, and b.dat would be gone.
  fs::current_path(folder_.path());
  for (const char16_t* unsound : {u"", u".", u"%Unset%"}) {
    services_.environment->Set(u"Report", unsound);
    // Of six corrupt openings one is left after the call, so the cache tries five times and then
    // reports eNotReady.
    store_.corrupt_openings = 6;
    EXPECT_EQ(cache->Delete({}), eNotReady);
    EXPECT_EQ(store_.corrupt_openings, 1);
  }
  fs::current_path(former);
  EXPECT_TRUE(fs::exists(folder_.path() / "b.dat"));

  services_.environment->Set(u"Report", folder_.path().u16string());
  // One corrupt opening is still pending. Now the folder is known, so it is cleaned, the next
  // opening succeeds and the missing key gives eNotFound.
  EXPECT_EQ(cache->Delete({}), eNotFound);
  for (const auto& [name, kept] : kFilesAndKept) {
    EXPECT_EQ(fs::exists(folder_.path() / name), kept) << name;
  }
}

TEST_F(CacheTest, TellsANewReportWhetherToCheckItsData) {
  // The setting is read as a number at the start of the text and has to be 1: "01x" turns the
  // check on, "11" and "%1" don't.
  const std::pair<const char16_t*, bool> kCases[] = {
      {u"1", true}, {u"01x", true}, {u"2", false}, {u"11", false}, {u"", false}, {u"%1", false}};
  for (const auto& [setting, on] : kCases) {
    services_.environment->Set(u"ReportDbCrcChecking", setting);
    const auto report = MakeObject<VarnelReportDb>(services_.locator.get());
    // The report of the previous round is gone with its object, so the first child is the one just
    // made.
    EXPECT_EQ(root_->children.front()->object()->propGetBool(varnel::pgREPORT_CHECK_CRC), on);
  }
}

TEST_F(CacheTest, KnowsTheReportsDatabasesByName) {
  const auto report = MakeObject<VarnelReportDb>(services_.locator.get());
  // A database has to be opened before limits can be set, even if its name is well formed.
  EXPECT_EQ(report->SetAgeLimit("ReportDb48", 1), eNotInitialized);
  EXPECT_TRUE(services_.tracer->Contains("GetDbId(dbName, dbId)"));
  EXPECT_EQ(report->OpenDb("ReportDb47", 1), sOk);
  EXPECT_EQ(report->SetSecondSizeLimit("ReportDb47", 8192), sOk);
  EXPECT_EQ(report->SetSecondAgeLimit("ReportDb47", 2), sOk);
  // The name ends in the number of the database. The size is given in megabytes and stored in
  // bytes, 8192 * 2^20 = 2^33; the age is given in days and stored in seconds, 2 * 86,400 =
  // 172,800.
  EXPECT_THAT(store_.databases[47].limits, ElementsAre(Pair(4, 1ull << 33), Pair(5, 172'800)));
}

TEST_F(CacheTest, ReadsAValueAgainThatChangesMeanwhile) {
  settings_.cacheType = ObjectsCacheSettings::kReportDb;
  ASSERT_EQ(Open(), sOk);
  Set("k", "v");
  // Refers to the value inside the fake report, so it can be taken only after Set has created the
  // object.
  std::string& stored = store_.objects[0][varnel::kObjectValue];
  // Runs before each read. The value grows to "v+", "v++" and "v+++", each time longer than the
  // reader has just learned, and then shrinks to "z", which fits. Get has to return the short
  // value without remains of the longer one.
  store_.before_read = [&] { stored = stored.size() < 4 ? stored + "+" : "z"; };
  EXPECT_EQ(Get("k"), "z");
  // Grows at every read, so no attempt can succeed. Get must give up after some tries instead of
  // going on for ever.
  store_.before_read = [&] { stored += "+"; };
  EXPECT_EQ(Get("k"), "Unexpected");
}

}  // namespace
}  // namespace oxu::object_cache
