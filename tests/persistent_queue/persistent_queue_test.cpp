/*
 * Tests message queues that are kept in an SQLite file, from single calls to killed processes,
 * damaged files and full disks. Start() opens the database in the folder that the environment
 * names. Producers push, and consumers pop a message, which stays in the file as taken until it is
 * acknowledged or reverted. Each start hands taken messages out again, on which many tests rely.
 * Sql() looks into the file past the service or changes it. The tests at the end carry a database
 * over from a former folder, whose path an upgrade storage has recorded.
 */
#include <oxu/persistent_queue/persistent_queue.h>

#include <fstream>
#include <future>
#include <optional>
#include <set>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <oxu/persistent_queue/upgrade.h>

#include "persistent_queue/sqlite_factory.h"
#include "persistent_queue/upgrader.h"
#include "support/processes.h"
#include "support/small_disk.h"
#include "support/sqlite/failing_reads.h"
#include "support/sqlite/shell.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace persistent_queue {
namespace {

using namespace oxu;
using namespace std::chrono_literals;
using testing::ElementsAre;
namespace fs = std::filesystem;

result_t Push(const ObjectPtr<IProducer>& producer, std::string_view text) {
  return producer->Push(Message(text.begin(), text.end()));
}

class PersistentQueueTest : public testing::Test {
 protected:
  PersistentQueueTest() { UseFolder(folder_); }

  // Only sets the variable. A test calls Start() or Import() afterwards to work in that folder.
  void UseFolder(const TemporaryFolder& folder) {
    services_.environment->Set(u"Data", folder.path().u16string());
  }

  // Ends the former factory first.
  result_t Start() {
    factory_.reset();
    return Object<SqliteFactory>::CreateInstance(services_.locator.get(), factory_);
  }

  // Prefix and name together give the table, here app_q. A limit of 0 lets the queue grow without
  // bounds.
  ObjectPtr<IProducer> Producer(const char* name = "q", std::uint32_t limit = 0) {
    ObjectPtr<IProducer> producer;
    EXPECT_EQ(factory_->CreateProducer("app_", name, limit, producer.Ref()), sOk);
    return producer;
  }

  ObjectPtr<IAckConsumer> Consumer(const char* name = "q") {
    ObjectPtr<IAckConsumer> consumer;
    EXPECT_EQ(factory_->CreateAckConsumer("app_", name, consumer.Ref()), sOk);
    return consumer;
  }

  // The message, or the text of the result.
  std::string Pop(MessageId* id = nullptr) {
    // Has a byte in it at first, so that a Pop() which appended to the message instead of
    // replacing it would show.
    Message message{1};
    MessageId unwanted = 0;
    const result_t result = Consumer()->Pop(&message, id ? id : &unwanted);
    // An empty queue gives sFalse, whose text is "False".
    return result == sOk ? TextOfBytes(message) : std::string(ResultCodeToText(result));
  }

  TestServices services_;
  TemporaryFolder folder_;
  const fs::path file_ = folder_.path() / "persistent_q.db";
  const fs::path backup_ = folder_.path() / "persistent_q.db.bak";
  // Declared last and so destroyed first, while the folder with its database still exists.
  ObjectPtr<SqliteFactory> factory_;
};

TEST_F(PersistentQueueTest, DeliversInOrderUntilAcknowledged) {
  ASSERT_EQ(Start(), sOk);
  // An empty message is not stored, which sFalse tells.
  EXPECT_EQ(Push(Producer(), ""), sFalse);
  for (const char* text : {"one", "two", "three"}) ASSERT_EQ(Push(Producer(), text), sOk);
  MessageId one = 0, two = 0;
  EXPECT_EQ(Pop(&one), "one");
  EXPECT_EQ(Pop(&two), "two");
  // Gives the message back, and since the oldest one goes first, it comes before "three".
  EXPECT_EQ(Consumer()->Revert(one), sOk);
  EXPECT_EQ(Pop(), "one");
  EXPECT_EQ(Consumer()->Ack(two), sOk);
  // Reverting a message that is gone does nothing and succeeds, while acknowledging it again is an
  // error.
  EXPECT_EQ(Consumer()->Revert(two), sOk);
  EXPECT_EQ(Consumer()->Ack(two), eUnspecified);
  EXPECT_TRUE(services_.tracer->Contains("Ack() "));
  EXPECT_TRUE(services_.tracer->Contains(") Failed to select data length"));
  // 101 is SQLITE_DONE: the statement ran but found no row with this id.
  EXPECT_TRUE(services_.tracer->Contains("SQLite error: 101 ("));
  EXPECT_EQ(Pop(), "three");
  EXPECT_EQ(Pop(), "False");
  // The size counts taken messages until they are acknowledged: 3 + 3 + 5 = 11 bytes, less 3 for
  // "two".
  EXPECT_EQ(Sql(file_, "select * from QueueInfoTable; pragma journal_mode;"), "app_q|8\nwal");

  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(Pop(), "one");
}

TEST_F(PersistentQueueTest, KeepsAProducerWithinItsLimit) {
  ASSERT_EQ(Start(), sOk);
  Push(Producer(), std::string(60, 'x'));
  // The limit may be reached but not passed: 60 + 41 = 101 is refused, and 60 + 40 = 100 is
  // accepted.
  EXPECT_EQ(Push(Producer("q", 100), std::string(41, 'x')), eOutOfSpace);
  EXPECT_EQ(Push(Producer("q", 100), std::string(40, 'x')), sOk);

  ObjectPtr<IQueueManager> manager;
  ASSERT_EQ(factory_->CreateManager("app_", manager.Ref()), sOk);
  EXPECT_EQ(manager->PurgeQueue("q"), sOk);
  manager.reset();
  EXPECT_EQ(Pop(), "False");
  // The purged bytes still count towards the limit. The next start counts what is really there.
  EXPECT_EQ(Push(Producer("q", 100), "x"), eOutOfSpace);
  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(Push(Producer("q", 100), "x"), sOk);

  // The highest 32-bit number. One more byte would wrap around to 0 in 32 bits and seem to be
  // within the limit.
  Sql(file_, "update QueueInfoTable set size = 4294967295;");
  EXPECT_EQ(Push(Producer("q", 100), "x"), eOutOfSpace);
}

TEST_F(PersistentQueueTest, ALateAckOfAPurgedMessageDeletesNoOther) {
  ASSERT_EQ(Start(), sOk);
  MessageId purged = 0;
  ASSERT_EQ(Push(Producer(), "old"), sOk);
  ASSERT_EQ(Pop(&purged), "old");
  ObjectPtr<IQueueManager> manager;
  ASSERT_EQ(factory_->CreateManager("app_", manager.Ref()), sOk);
  ASSERT_EQ(manager->PurgeQueue("q"), sOk);

  for (const char* text : {"one", "two"}) ASSERT_EQ(Push(Producer(), text), sOk);
  // The purged id must not have been given to "one", or this would delete a message that nobody
  // has handled.
  EXPECT_EQ(Consumer()->Ack(purged), eUnspecified);
  EXPECT_EQ(Pop(), "one");
  EXPECT_EQ(Pop(), "two");
}

// It may come after the file has been opened by others, who hand taken messages out again.
TEST_F(PersistentQueueTest, ALateAckMeetsNoNewerMessage) {
  ASSERT_EQ(Start(), sOk);
  MessageId id = 0, again = 0;
  ASSERT_EQ(Push(Producer(), "one"), sOk);
  ASSERT_EQ(Pop(&id), "one");
  ObjectPtr<SqliteFactory> other;
  // Opening the file a second time makes the taken message available again, so that two consumers
  // now hold the same one. The first Ack() deletes it, and the second must not hit "two".
  ASSERT_EQ(Object<SqliteFactory>::CreateInstance(services_.locator.get(), other), sOk);
  ASSERT_EQ(Pop(&again), "one");
  EXPECT_EQ(Consumer()->Ack(id), sOk);
  ASSERT_EQ(Push(Producer(), "two"), sOk);
  EXPECT_EQ(Consumer()->Ack(again), eUnspecified);
  EXPECT_EQ(Pop(), "two");
}

// SQLite doesn't tell table names apart by case, so the sizes have to be kept together as well: 60
// + 60 bytes are over the limit of 100. The queue keeps the spelling it was created with.
TEST_F(PersistentQueueTest, NamesThatDifferInCaseAreOneQueue) {
  ASSERT_EQ(Start(), sOk);
  ASSERT_EQ(Push(Producer("aQ"), std::string(60, 'x')), sOk);
  EXPECT_EQ(Push(Producer("aq", 100), std::string(60, 'x')), eOutOfSpace);
  MessageId id = 0;
  const auto consumer = Consumer("AQ");
  Message message;
  EXPECT_EQ(consumer->Pop(&message, &id), sOk);
  EXPECT_EQ(consumer->Ack(id), sOk);
  EXPECT_EQ(Sql(file_, "select * from QueueInfoTable;"), "app_aQ|0");
}

TEST_F(PersistentQueueTest, LooksThroughTakenMessagesOnlyOnce) {
  ASSERT_EQ(Start(), sOk);
  for (int i = 0; i < 100; ++i) ASSERT_EQ(Push(Producer(), std::to_string(i)), sOk);
  MessageId first = 0, last = 0;
  EXPECT_EQ(Pop(), "0");
  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(Pop(&first), "0");
  for (int i = 1; i < 100; ++i) EXPECT_EQ(Pop(&last), std::to_string(i));
  const auto begins_at = [&] { return std::stoll(Sql(file_, "select id from 'first unread';")); };
  // The mark from which the search for unread messages begins need not move with each message, but
  // it may not stay far behind.
  EXPECT_GT(begins_at(), last - 50);
  EXPECT_EQ(Consumer()->Revert(first), sOk);
  // Revert() has to move the mark back to this message, or the next Pop() would begin after it and
  // miss it.
  EXPECT_EQ(begins_at(), first);
  EXPECT_EQ(Pop(), "0");
}

TEST_F(PersistentQueueTest, StartsInLittleMemoryHoweverMuchHadBeenTaken) {
  // Reads the peak of resident memory. Writing 5 to clear_refs then resets the peak, so that the
  // next call sees only what came after.
  const auto most_memory = [] {  // in KB, since the last call
    std::ifstream status("/proc/self/status");
    std::string line;
    while (std::getline(status, line) && !line.starts_with("VmHWM:")) continue;
    std::ofstream("/proc/self/clear_refs") << 5;
    return std::stol(line.substr(6));
  };
  ASSERT_EQ(Start(), sOk);
  Producer();
  // Adds 10000 taken messages of 3000 bytes, about 30 MB. The start has to free them again with
  // less than 20 MB more than before.
  Sql(file_,
      "WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000) "
      "INSERT INTO app_q SELECT 1, zeroblob(3000) FROM n");
  factory_.reset();
  // Called only to reset the peak. The next call gives the value to compare with.
  most_memory();
  const long before = most_memory();
  ASSERT_EQ(Start(), sOk);
  EXPECT_LT(most_memory(), before + 20'000);
  EXPECT_EQ(Sql(file_, "SELECT count(*) FROM app_q WHERE isRead = 0"), "10000");
}

// As in a container, or in a unit that may write nowhere else.
TEST_F(PersistentQueueTest, NeedsNoFolderBesideItsOwn) {
  bool is_alone = false;
  std::thread([&] {
    const SmallDisk disk(folder_.path());
    // Nothing can be created in /proc, so the current folder is no way out for temporary files
    // either.
    is_alone = disk.mounted() && chdir("/proc") == 0;
    // SQLite looks for a place for temporary files in these folders. Each is first mounted onto
    // itself, because only a mount can be made read-only, and MS_REC keeps the small disk inside
    // it reachable and writable.
    for (const fs::path& other :
         {folder_.path().parent_path(), fs::path("/tmp"), fs::path("/var/tmp")}) {
      is_alone =
          is_alone &&
          mount(other.c_str(), other.c_str(), nullptr, MS_BIND | MS_REC, nullptr) == 0 &&
          mount(nullptr, other.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr) == 0;
    }
    if (!is_alone) return;
    ASSERT_EQ(Start(), sOk);
    MessageId id = 0;
    EXPECT_EQ(Push(Producer(), std::string(200'000, 'x')), sOk);
    EXPECT_EQ(Pop(&id).size(), 200'000u);
    EXPECT_EQ(Consumer()->Ack(id), sOk);
    // Closes the database while the disk it lies on is still mounted.
    factory_.reset();
  }).join();
  // Stands outside the thread, since GTEST_SKIP only returns from the function it is in.
  if (!is_alone) GTEST_SKIP() << "Needs the right to mount";
}

// The statements are those of the first version, which gave the id of the last message again when
// that had gone.
TEST_F(PersistentQueueTest, ALateAckMeetsNoMessageOfAnOlderService) {
  ASSERT_EQ(Start(), sOk);
  MessageId id = 0, again = 0;
  ASSERT_EQ(Push(Producer(), "one"), sOk);
  ASSERT_EQ(Pop(&id), "one");
  // Does what a start of the older service does: it hands out the taken message again.
  Sql(file_, "UPDATE app_q SET isRead = 0");
  ASSERT_EQ(Pop(&again), "one");
  EXPECT_EQ(Consumer()->Ack(id), sOk);
  // SQLite picks the id here. In an empty table it would begin at 1 again, which is the id that
  // the late Ack() still holds.
  Sql(file_, "INSERT INTO app_q (isRead, data) VALUES(0, 'two')");
  EXPECT_EQ(Consumer()->Ack(again), eUnspecified);
  ASSERT_EQ(Pop(&again), "two");

  // Now the older service removes the last message and the present one adds the next, which must
  // not get that id either.
  Sql(file_, "DELETE FROM app_q WHERE rowid = " + std::to_string(again));
  ASSERT_EQ(Push(Producer(), "three"), sOk);
  EXPECT_EQ(Consumer()->Ack(again), eUnspecified);
  EXPECT_EQ(Pop(), "three");
}

// As an administrator runs them while the service works.
TEST_F(PersistentQueueTest, MaintenanceLeavesTheIdsAsTheyAre) {
  ASSERT_EQ(Start(), sOk);
  const auto producer = Producer();
  const auto consumer = Consumer();
  MessageId id = 0;
  Message message;
  for (int i = 0; i < 10; ++i) Push(producer, std::to_string(i));
  for (int i = 0; i < 5; ++i) ASSERT_EQ(consumer->Pop(&message, &id), sOk);
  // Acknowledges ids 1 to 4, that is "0" to "3", so that the table begins with a gap. Message "4"
  // stays taken.
  for (MessageId handled = 1; handled < id; ++handled) ASSERT_EQ(consumer->Ack(handled), sOk);
  // VACUUM may number the rows of a table anew if it has no integer primary key. The held id would
  // then mean another message, and the Ack() below would delete the wrong one.
  EXPECT_EQ(Sql(file_, "VACUUM; REINDEX; PRAGMA wal_checkpoint(TRUNCATE); PRAGMA integrity_check;"),
            "0|0|0\nok");
  EXPECT_EQ(consumer->Ack(id), sOk);
  EXPECT_EQ(Sql(file_, "select group_concat(data, '') from app_q;"), "56789");
  EXPECT_EQ(Pop(), "5");
}

// Whether SQLite finds the id itself or, for large messages, the statement names it.
TEST_F(PersistentQueueTest, GivesNoIdAgain) {
  ASSERT_EQ(Start(), sOk);
  MessageId last = 0;
  for (const int size : {10'000, 1, 10'000, 10'000, 1, 1}) {
    Push(Producer(), std::string(static_cast<std::size_t>(size), 'x'));
    MessageId id = 0;
    Pop(&id);
    // Each message is acknowledged before the next push, so the table is empty each time. An id
    // made from the highest one present would begin again at 1.
    EXPECT_GT(id, std::exchange(last, id));
    EXPECT_EQ(Consumer()->Ack(id), sOk);
  }
}

TEST_F(PersistentQueueTest, GoesOnAfterATransactionThatCouldNotBeRolledBack) {
  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(Push(Producer(), "one"), sOk);
  const auto producer = Producer();
  // Without this function no statement can be prepared, and so neither the push nor its rollback
  // gets through. The producer is made beforehand, so that only Push() meets the failure.
  const auto prepare = std::exchange(sqlite_loader::sqlite3_prepare_v2.address, nullptr);
  EXPECT_EQ(Push(producer, "lost"), eUnspecified);
  sqlite_loader::sqlite3_prepare_v2.address = prepare;
  // Needs the write lock, and would give an error if the failed transaction still held it.
  EXPECT_EQ(Sql(file_, "begin immediate; commit;"), "");  // nobody waits for it
  EXPECT_EQ(Push(producer, "two"), sOk);
  EXPECT_EQ(Sql(file_, "select group_concat(data) from app_q;"), "one,two");
}

// The rules are for prefix and name together: "1c" is fine after "ab", and a keyword such as
// "order" is accepted. A digit in front, characters outside ASCII, the service's own table and
// SQLite's reserved names are refused, whatever their case.
TEST_F(PersistentQueueTest, TakesOnlyNamesThatAreSafeAsTables) {
  const struct {
    const char* prefix;
    const char* name;
    result_t result;
  } kCases[] = {
      {"ab", "1c", sOk},
      {"", "order", sOk},
      {"", "", eInvalidArgument},
      {"1a", "b", eInvalidArgument},
      {"a", "; DROP TABLE ab1c", eInvalidArgument},
      {"a", "\xC3\xA4", eInvalidArgument},
      {"queue", "INFOtable", eInvalidArgument},
      {"SQLite", "_master", eInvalidArgument},
  };
  ASSERT_EQ(Start(), sOk);
  for (const auto& [prefix, name, result] : kCases) {
    ObjectPtr<IProducer> producer;
    EXPECT_EQ(factory_->CreateProducer(prefix, name, 0, producer.Ref()), result) << prefix << name;
    ObjectPtr<IQueueManager> manager;
    // A prefix may already be refused here, and then there is no manager to ask about the name.
    if (factory_->CreateManager(prefix, manager.Ref()) == sOk) {
      EXPECT_EQ(manager->PurgeQueue(name), result) << prefix << name;
    }
  }
  // Rows like these must not keep the service from starting. It reports the name and goes on.
  Sql(file_, "insert into QueueInfoTable values ('no name', 0), ('QueueInfoTable', 0);");
  EXPECT_EQ(Start(), sOk);
  EXPECT_TRUE(services_.tracer->Contains("invalid queue name: no name"));
}

TEST_F(PersistentQueueTest, ListsTheQueuesOfAPrefix) {
  ASSERT_EQ(Start(), sOk);
  ObjectPtr<IProducer> producer;
  // "qxa" would match if the underscore of the prefix were taken as the wildcard of LIKE. "Q_C"
  // belongs to the list, since case doesn't matter, and comes first because capitals sort before
  // small letters.
  for (const char* name : {"q_b", "q_a", "qxa", "Q_C"}) {
    factory_->CreateProducer("", name, 0, producer.Ref());
  }
  const auto list = [&](const char* prefix) {
    ObjectPtr<IQueueManager> manager;
    // The entry has to be gone afterwards, as the list is replaced and not added to.
    vector_t<string_t> names{"old"};
    EXPECT_EQ(factory_->CreateManager(prefix, manager.Ref()), sOk);
    EXPECT_EQ(manager->EnumerateQueues(&names), sOk);
    return names;
  };
  EXPECT_THAT(list("q_"), ElementsAre("C", "a", "b"));
  // The table in which the service keeps its queues begins like this too, but is none of them.
  EXPECT_THAT(list("Queue"), ElementsAre());
}

TEST_F(PersistentQueueTest, HandsEachMessageToOneOfManyConsumers) {
  ASSERT_EQ(Start(), sOk);
  constexpr int kMessages = 200;
  std::atomic<int> acknowledged = 0;
  std::vector<std::jthread> threads;
  for (const char* name : {"a", "a", "b", "b", "c"}) {
    threads.emplace_back([&, name] {
      const auto producer = Producer(name);
      const auto consumer = Consumer(name);
      Message message;
      MessageId id = 0;
      for (int i = 0; i < kMessages; ++i) {
        ASSERT_EQ(Push(producer, name), sOk);
        // Finds a message even where two threads share a queue, since each thread pushes one
        // before it takes one. It may be the other thread's, which has the same text.
        ASSERT_EQ(consumer->Pop(&message, &id), sOk);
        ASSERT_EQ(TextOfBytes(message), name);
        acknowledged += consumer->Ack(id) == sOk;
      }
    });
  }
  // Joins the threads, after which the sum is final.
  threads.clear();
  EXPECT_EQ(acknowledged, 5 * kMessages);
  EXPECT_EQ(Sql(file_, "select sum(size) from QueueInfoTable;"), "0");
}

// Producers push numbers and consumers take them while they are being killed, and a journal that
// outlives them notes what was done. A number that was pushed and never popped is lost.
TEST_F(PersistentQueueTest, LosesNothingToKillsOfProducersAndConsumers) {
  constexpr int kMost = 100'000'000;
  struct Journal {
    std::atomic<int> begun, refused;
    std::atomic<bool> pushed[kMost], popped[kMost];
  };
  KilledProcesses<Journal> processes;
  Journal& journal = processes.journal();
  const auto pop = [&](const ObjectPtr<IAckConsumer>& consumer) {
    Message message;
    MessageId id = 0;
    if (consumer->Pop(&message, &id) != sOk) return false;
    // Noted before the Ack(). The other way round, a kill in between would make a handled message
    // look lost.
    journal.popped[std::stoi(TextOfBytes(message))] = true;
    consumer->Ack(id);  // each start hands out again what others have taken
    return true;
  };
  EXPECT_GT(processes.Run(4,
                          [&](int number) {
                            if (Start() != sOk) ++journal.refused;
                            // Numbers 0 and 1 consume without end, and the others produce.
                            if (number < 2) {
                              for (const auto consumer = Consumer();;) {
                                if (!pop(consumer)) usleep(100);
                              }
                            }
                            const auto producer = Producer();
                            // The shared counter gives each number to one push only, also when a
                            // process begins anew after a kill.
                            for (int text; (text = journal.begun++) < kMost;) {
                              const bool pushed = Push(producer, std::to_string(text)) == sOk;
                              // Noted only after the push has succeeded. If a kill comes in
                              // between, the message may be in the file without a note, which
                              // doesn't count as a loss.
                              pushed ? void(journal.pushed[text] = true) : void(++journal.refused);
                            }
                          }),
            0);
  ASSERT_EQ(Start(), sOk);
  // Empties the queue, including what killed consumers had taken without acknowledging, as the
  // start above has made that available again.
  for (const auto consumer = Consumer(); pop(consumer);) continue;
  int lost = 0;
  for (int text = 0; text < std::min<int>(journal.begun, kMost); ++text) {
    lost += journal.pushed[text] && !journal.popped[text];
  }
  EXPECT_EQ(lost, 0);
  EXPECT_EQ(journal.refused, 0);
  // A file left by a kill has to be opened as it is and not set aside as damaged.
  EXPECT_FALSE(fs::exists(backup_));
}

TEST_F(PersistentQueueTest, EveryProcessThatStartsOnADamagedFileGetsItsQueue) {
  constexpr int kProcesses = 6;
  struct Journal {
    std::atomic<int> ready, refused;
  };
  for (int round = 0; round < 10; ++round) {
    folder_.Write("persistent_q.db", std::string(20'000, 'J'));
    KilledProcesses<Journal> processes;
    Journal& journal = processes.journal();
    processes.RunToTheEnd(kProcesses, [&](int) {
      // Waits until the six processes are there, so that they find the damaged file at about the
      // same time.
      for (++journal.ready; journal.ready < kProcesses;) usleep(100);
      ObjectPtr<IProducer> producer;
      // Asks for success and not for sOk, because the first to create a producer is told by
      // another success code that the database is new.
      const bool pushed = Succeeded(Start()) &&
                          Succeeded(factory_->CreateProducer("app_", "q", 0, producer.Ref())) &&
                          Push(producer, "x") == sOk;
      journal.refused += !pushed;
    });
    EXPECT_EQ(journal.refused, 0);
    // One message from each process shows that they came to share one new database, and none
    // replaced that of another.
    EXPECT_EQ(Sql(file_, "select count(*) from app_q;"), std::to_string(kProcesses));
    // The copy is still the damaged file. A latecomer that set the new database aside would have
    // overwritten it.
    EXPECT_EQ(folder_.Read("persistent_q.db.bak"), std::string(20'000, 'J'));
    for (const char* suffix : {"", "-wal", "-shm"}) fs::remove(file_.string() + suffix);
  }
}

TEST_F(PersistentQueueTest, SetsADamagedFileAsideAndTellsTheFirstOfEachKind) {
  for (const int page : {1, 6}) {
    ASSERT_EQ(Start(), sOk);
    for (int i = 0; i < 20; ++i) Push(Producer(), std::string(1000, 'x'));
    factory_.reset();
    DamagePage(file_, page);
    const std::string damaged = folder_.Read("persistent_q.db");

    ASSERT_EQ(Start(), sOk);
    EXPECT_EQ(folder_.Read("persistent_q.db.bak"), damaged);
    ObjectPtr<IProducer> producer;
    ObjectPtr<IAckConsumer> consumer;
    // The first producer and the first consumer after the start each learn that messages may be
    // gone. The second producer isn't told again.
    EXPECT_EQ(factory_->CreateProducer("app_", "q", 0, producer.Ref()), sDatabaseRecreated);
    EXPECT_EQ(factory_->CreateProducer("app_", "q", 0, producer.Ref()), sOk);
    EXPECT_EQ(factory_->CreateAckConsumer("app_", "q", consumer.Ref()), sDatabaseRecreated);
    EXPECT_EQ(Pop(), "False");
  }
}

TEST_F(PersistentQueueTest, LeavesADamagedFileThatIsInUse) {
  ASSERT_EQ(Start(), sOk);
  Push(Producer(), "x");
  factory_.reset();
  DamagePage(file_, 4);
  // Keeps the file open. Moving it away would leave this connection with a file that nobody else
  // uses, so the start fails instead.
  const ForeignConnection other(file_, "select * from QueueInfoTable;");
  EXPECT_EQ(Start(), eSharingViolation);
  EXPECT_FALSE(fs::exists(backup_));
}

TEST_F(PersistentQueueTest, ALockOfAnotherProcessIsNoDamage) {
  ASSERT_EQ(Start(), sOk);
  const auto producer = Producer();
  Push(producer, "old");
  std::optional<ForeignConnection> lock(std::in_place, file_, "begin immediate;");
  const auto push = [&] { return Push(producer, "new"); };
  // Runs beside the creation below, so that both wait for the lock at the same time and give up.
  auto refused = std::async(std::launch::async, push);
  ObjectPtr<SqliteFactory> second;
  EXPECT_EQ(Object<SqliteFactory>::CreateInstance(services_.locator.get(), second), eUnspecified);
  EXPECT_EQ(refused.get(), eUnspecified);
  EXPECT_FALSE(fs::exists(backup_));

  auto patient = std::async(std::launch::async, push);
  // Still waiting after 100 ms, this push gets through as soon as the lock is gone. A short lock
  // thus costs time but no message.
  EXPECT_EQ(patient.wait_for(100ms), std::future_status::timeout);
  lock.reset();
  EXPECT_EQ(patient.get(), sOk);
  // "new" is there once, so the refused push has left nothing behind.
  EXPECT_EQ(Sql(file_, "select data from app_q;"), "old\nnew");
}

TEST_F(PersistentQueueTest, AFailedReadIsNoDamage) {
  ASSERT_EQ(Start(), sOk);
  for (int i = 0; i < 50; ++i) Push(Producer(), std::string(i % 10 * 1000 + 1, 'x'));
  for (const bool for_good : {false, true}) {
    bool have_failed = true;
    // Lets the first read fail, then the second and so on, until a start gets by without reaching
    // the failing one.
    for (int number = 1; have_failed; ++number) {
      factory_.reset();
      const FailingReads reads(number, for_good);
      const result_t result = Start();
      have_failed = reads.have_failed();
      // A start may get over a single failed read, but not over reads that go on failing. It then
      // reports an error and leaves the file in place.
      EXPECT_TRUE(result == eUnspecified || (result == sOk && !(for_good && have_failed)))
          << number;
      ASSERT_FALSE(fs::exists(backup_)) << number;
    }
    EXPECT_EQ(Sql(file_, "select count(*) from app_q;"), "50");
  }
}

TEST_F(PersistentQueueTest, AFullDiskIsNoDamage) {
  const SmallDisk disk(folder_.path());
  if (!disk.mounted()) GTEST_SKIP() << "Needs the right to mount";
  ASSERT_EQ(Start(), sOk);
  Push(Producer(), "old");
  disk.Fill();
  EXPECT_EQ(Push(Producer(), std::string(50'000, 'x')), eUnspecified);
  // Gives the factory room to close the database. The disk is then filled again for the start.
  disk.Free();
  factory_.reset();
  disk.Fill();
  EXPECT_EQ(Start(), eUnspecified);

  disk.Free();
  ASSERT_EQ(Start(), sOk);
  // The old message shows that the database wasn't replaced by a new one, and the refused push has
  // left nothing.
  EXPECT_EQ(Pop(), "old");
  EXPECT_EQ(Pop(), "False");
}

// Keeps an upgrade storage in memory. It makes a child when first asked for one and returns the
// same child later, and it can be told to fail.
class MemoryStorage : public Implements<IUpgradeStorage> {
 public:
  result_t GetStorage(const char* name, std::size_t length, IUpgradeStorage** out) override {
    if (Failed(failure)) return failure;
    auto& child = children[{name, length}];
    if (!child) child = MakeObject<MemoryStorage>();
    *out = ObjectPtr(child).relinquish();
    return sOk;
  }
  result_t GetValue(range_t<const char*> key, vector_t<std::uint8_t>* value) override {
    const auto found = values.find({key.begin(), key.end()});
    if (found == values.end()) return eNotFound;
    *value = {found->second.begin(), found->second.end()};
    return sOk;
  }
  result_t SetValue(range_t<const char*> key, byte_range_t value) override {
    values[{key.begin(), key.end()}] = TextOfBytes(value);
    return sOk;
  }
  result_t Flush() override {
    // Kept apart from the values, so that a test can see whether what was set has also been
    // flushed.
    flushed = values;
    return sOk;
  }

  result_t failure = sOk;
  std::map<std::string, ObjectPtr<MemoryStorage>> children;
  std::map<std::string, std::string> values, flushed;
};

class QueueUpgraderTest : public PersistentQueueTest {
 protected:
  // Copies from the path recorded in storage_ to the folder that the environment names, so
  // UseFolder() has to come before it. The result is that of Commit(): sFalse means that there was
  // nothing to import.
  result_t Import() {
    ObjectPtr<IUpgradeTransaction> transaction;
    EXPECT_EQ(upgrader_->CreateImportTransaction(storage_.get(), transaction.Ref()), sOk);
    return transaction->Commit();
  }

  const ObjectPtr<IComponentUpgrader> upgrader_ = ObjectPtr<IComponentUpgrader>::Adopt(
      static_cast<IComponentUpgrader*>(CreatePersistentQueueUpgrader({services_.locator.get()})));
  const ObjectPtr<MemoryStorage> storage_ = MakeObject<MemoryStorage>();
  TemporaryFolder next_;
};

TEST_F(QueueUpgraderTest, RecordsThePathAndCopiesTheRecord) {
  const auto target = MakeObject<MemoryStorage>();
  EXPECT_EQ(upgrader_->CopyDbFilePath(storage_.get(), target.get()), sFalse);
  upgrader_->SaveDbFilePath(storage_.get());
  const auto& record = storage_->children.at("persistent_queue.QueueFactory")->flushed;
  EXPECT_THAT(record, ElementsAre(testing::Pair("persistent_queue.QueueFactory.DbFilePath",
                                                file_.string())));
  EXPECT_EQ(upgrader_->CopyDbFilePath(storage_.get(), target.get()), sOk);
  EXPECT_EQ(target->children.at("persistent_queue.QueueFactory")->values, record);

  target->failure = eAccessDenied;
  // An error of the target is passed on, while a source that can't be read only counts as having
  // no record.
  EXPECT_EQ(upgrader_->CopyDbFilePath(storage_.get(), target.get()), eAccessDenied);
  EXPECT_EQ(upgrader_->CopyDbFilePath(target.get(), storage_.get()), sFalse);
}

TEST_F(QueueUpgraderTest, ImportsADatabaseWithWhatIsStillInItsLog) {
  upgrader_->SaveDbFilePath(storage_.get());
  // The child ends without closing the database, so its message may still be only in the
  // write-ahead log. Copying the main file alone would miss it.
  ChildProcess([&](auto report) {
    if (Start() == sOk && Push(Producer(), "logged") == sOk) report(sOk);
  });
  UseFolder(next_);
  EXPECT_EQ(Import(), sOk);
  EXPECT_EQ(fs::status(next_.path() / "persistent_q.db").permissions(),
            fs::status(file_).permissions());
  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(Pop(), "logged");
}

TEST_F(QueueUpgraderTest, AKillLeavesTheOldDatabaseOrTheNewOne) {
  // Fills the database in a process of its own and leaves the environment set to that folder, on
  // which the import below relies.
  const auto fill = [&](const TemporaryFolder& folder, int messages) {
    UseFolder(folder);
    ChildProcess([&](auto report) {
      if (Start() != sOk) return;
      const auto producer = Producer();
      for (int i = 0; i < messages; ++i) Push(producer, std::string(300, 'x'));
      report(sOk);
    });
  };
  fill(folder_, 1500);
  upgrader_->SaveDbFilePath(storage_.get());
  std::set<std::string> counts;
  for (int round = 0; round < 40; ++round) {
    fill(next_, 1200);
    ChildProcess importer([&](auto report) {
      const std::jthread import([&] { Import(); });
      report(sOk);
    });
    // The square makes the first waits short and close together: 100 microseconds in round 1 and
    // about 152 ms in round 39.
    usleep(round * round * 100);  // up to 150 ms, for busy machines
    importer.Kill();
    counts.insert(Sql(next_.path() / "persistent_q.db", "select count(*) from app_q;"));
    for (const auto& file : fs::directory_iterator(next_.path())) fs::remove(file);
  }
  // The old database has 1200 messages and the imported one 1500. Another number, or an error
  // text, would mean a database that is only half replaced.
  EXPECT_THAT(counts, testing::IsSubsetOf({"1200", "1500"}));
}

TEST_F(QueueUpgraderTest, ImportsFromADatabaseInUseButNeverOverOne) {
  upgrader_->SaveDbFilePath(storage_.get());
  ASSERT_EQ(Start(), sOk);
  // Outlives the next Start() and so keeps the old database open during both imports.
  const auto old_producer = Producer();
  Push(old_producer, "old");
  UseFolder(next_);
  ASSERT_EQ(Start(), sOk);
  Push(Producer(), "new");
  // The target is in use by the factory, so it stays as it is. A source in use is no obstacle, as
  // the second import shows.
  EXPECT_EQ(Import(), eSharingViolation);
  EXPECT_TRUE(services_.tracer->Contains("result:0x80010104"));
  EXPECT_EQ(Pop(), "new");

  factory_.reset();
  // SQLite could take this for the log of the imported database. The import has to remove it, so
  // that a single file remains.
  next_.Write("persistent_q.db-wal", "of another database");
  Import();
  EXPECT_EQ(std::distance(fs::directory_iterator(next_.path()), {}), 1);
  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(Pop(), "old");
}

// What the first version left, and the next one, of a queue whose first message had been handled
// and whose second one had been taken.
TEST_F(QueueUpgraderTest, OpensAndImportsDatabasesOfFormerVersions) {
  constexpr char kFirst[] = R"(
    PRAGMA journal_mode = WAL;
    CREATE TABLE QueueInfoTable (queueName TEXT PRIMARY KEY, size INTEGER);
    INSERT INTO QueueInfoTable VALUES('app_q',8);
    CREATE TABLE "app_q" (isRead INTEGER, data BLOB);
    INSERT INTO app_q(rowid,isRead,data) VALUES(2,1,X'74776f');
    INSERT INTO app_q(rowid,isRead,data) VALUES(3,0,X'7468726565');)";
  constexpr char kAddedNext[] = R"(
    CREATE TABLE "last ids" (queueName TEXT PRIMARY KEY, id INTEGER) WITHOUT ROWID;
    INSERT INTO "last ids" VALUES('app_q',3);
    CREATE INDEX "app_q.unread" ON "app_q" (isRead) WHERE isRead = 0;)";
  // Runs once with the tables of the first version alone and once with those that the next version
  // added.
  for (const std::string& left : {std::string(kFirst), std::string(kFirst) + kAddedNext}) {
    const TemporaryFolder old_place, new_place;
    UseFolder(old_place);
    // Stays open during the import, like an older service that is still running.
    const ForeignConnection older_service(old_place.path() / "persistent_q.db", left);
    upgrader_->SaveDbFilePath(storage_.get());
    UseFolder(new_place);
    Import();
    // The database has to work the same whether it was imported or is opened where it lies.
    for (const TemporaryFolder* place : {&new_place, &old_place}) {
      UseFolder(*place);
      ASSERT_EQ(Start(), sOk);
      MessageId two = 0, four = 0;
      EXPECT_EQ(Pop(&two), "two");
      EXPECT_EQ(Pop(), "three");
      EXPECT_EQ(Push(Producer(), "four"), sOk);
      EXPECT_EQ(Pop(&four), "four");
      // The ids are carried over: the rows left are 2 and 3, so the next message gets 4, which is
      // 2 + 2.
      EXPECT_EQ(four, two + 2);
      EXPECT_EQ(Pop(), "False");
    }
    // Closes the database before the two folders go at the end of the round.
    factory_.reset();
  }
}

TEST_F(QueueUpgraderTest, ProcessesThatImportAtOnceFromARunningServiceLoseNothing) {
  upgrader_->SaveDbFilePath(storage_.get());
  ASSERT_EQ(Start(), sOk);
  for (int i = 0; i < 300; ++i) Push(Producer(), std::string(300, 'x'));
  factory_.reset();
  const ForeignConnection service(file_, "select count(*) from app_q;");
  UseFolder(next_);
  struct Journal {
    std::atomic<int> imported;
  };
  for (int round = 0; round < 10; ++round) {
    KilledProcesses<Journal> processes;
    // Some of the imports may fail while another one is at work, but at least one has to succeed,
    // and the result has to be complete.
    processes.RunToTheEnd(4, [&](int) { processes.journal().imported += Import() == sOk; });
    EXPECT_GT(processes.journal().imported, 0);
    EXPECT_EQ(Sql(next_.path() / "persistent_q.db", "select count(*) from app_q;"), "300");
    for (const auto& file : fs::directory_iterator(next_.path())) fs::remove(file);
  }
}

TEST_F(QueueUpgraderTest, LeavesADatabaseThatBothPlacesShare) {
  ASSERT_EQ(Start(), sOk);
  ASSERT_EQ(Push(Producer(), "kept"), sOk);
  upgrader_->SaveDbFilePath(storage_.get());
  // Both paths lead to the same file, so a copy would overwrite its own source. The import
  // succeeds without touching it.
  fs::create_directory_symlink(folder_.path(), next_.path() / "link");
  services_.environment->Set(u"Data", (next_.path() / "link").u16string());
  EXPECT_EQ(Import(), sOk);
  EXPECT_EQ(Pop(), "kept");
}

TEST_F(QueueUpgraderTest, LeavesTheNewPlaceWhenThereIsNothingToImport) {
  EXPECT_EQ(Import(), sFalse);
  EXPECT_TRUE(services_.tracer->Contains("Commit() FAIL: m_from=\n m_to=" + file_.string()));
  // Records a path where no database was ever made. The import finds no file there and must leave
  // the one in the new place alone.
  upgrader_->SaveDbFilePath(storage_.get());
  UseFolder(next_);
  next_.Write("persistent_q.db", "present");
  EXPECT_EQ(Import(), sFalse);
  EXPECT_TRUE(services_.tracer->Contains("IsExists != oxu::sOk:" + file_.string()));
  EXPECT_EQ(next_.Read("persistent_q.db"), "present");
}

}  // namespace
}  // namespace persistent_queue
