// The key-value storage and the queue beside the same statements, prepared once, on SQLite itself.
//
// The two sides take turns, and "speed" is the module's as a part of SQLite's. The files lie in the
// folder for temporary files, whose disk decides what a flushed Set costs.
#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>
#include <oxu/host/host.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/persistent_queue/persistent_queue.h>
#include <oxu/tracing/trace_channel.h>

namespace {

using namespace oxu;
using Buffer = vector_t<std::uint8_t>;

constexpr int kValues = 100'000;
constexpr int kMessages = 10'000;

void Require(bool condition) {
  if (!condition) throw std::runtime_error("An operation has failed");
}

// By default every trace line is written, if only to be dropped.
struct QuietHost : host::Host {
  QuietHost() {
    QueryInterfaceOrThrow<ITraceSinkHolder>(Get<ITracer>().get())->SetLevel(kTraceError);
  }
};

class PlainDb {
 public:
  PlainDb(const std::filesystem::path& path, const char* setup) {
    sqlite3_open_v2(path.c_str(), &db_,
                    SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_SHAREDCACHE, nullptr);
    Require(sqlite3_exec(db_, setup, nullptr, nullptr, nullptr) == SQLITE_OK);
  }
  ~PlainDb() {
    while (sqlite3_stmt* statement = sqlite3_next_stmt(db_, nullptr)) sqlite3_finalize(statement);
    sqlite3_close(db_);
  }

  sqlite3_stmt* Prepare(const char* text) {
    sqlite3_stmt* statement = nullptr;
    Require(sqlite3_prepare_v2(db_, text, -1, &statement, nullptr) == SQLITE_OK);
    return statement;
  }

  // Answers the first column of the row, if there is one, and keeps the second in `blob`.
  template <class... Parameters>
  std::int64_t Run(sqlite3_stmt* statement, const Parameters&... parameters) {
    [[maybe_unused]] int index = 0;
    (Bind(statement, ++index, parameters), ...);
    const int result = sqlite3_step(statement);
    Require(result == SQLITE_ROW || result == SQLITE_DONE);
    std::int64_t number = 0;
    if (result == SQLITE_ROW) {
      number = sqlite3_column_int64(statement, 0);
      if (sqlite3_column_count(statement) > 1) {
        const auto* bytes = static_cast<const std::uint8_t*>(sqlite3_column_blob(statement, 1));
        blob.assign(bytes, bytes + sqlite3_column_bytes(statement, 1));
      }
    }
    sqlite3_reset(statement);
    return number;
  }

  int changes() const { return sqlite3_changes(db_); }

  std::vector<std::uint8_t> blob;

 private:
  static void Bind(sqlite3_stmt* statement, int index, std::int64_t number) {
    sqlite3_bind_int64(statement, index, number);
  }
  static void Bind(sqlite3_stmt* statement, int index, const Buffer& bytes) {
    sqlite3_bind_blob(statement, index, bytes.data(), static_cast<int>(bytes.size()),
                      SQLITE_STATIC);
  }

  sqlite3* db_ = nullptr;
};

double Median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

// Runs both for each number below `count`, a few at a time. The median leaves out the turns in
// which the machine was busy with something else.
template <class Module, class Plain>
void Compare(benchmark::State& state, const std::string& name, int count, Module module,
             Plain plain) {
  using Clock = std::chrono::steady_clock;
  constexpr int kTurn = 50;
  const auto time = [](auto& operation, int first) {
    const Clock::time_point start = Clock::now();
    for (int i = first; i < first + kTurn; ++i) operation(i);
    return std::chrono::duration<double, std::micro>(Clock::now() - start).count();
  };
  std::vector<double> times, speeds;
  for (int first = 0; first < count; first += kTurn) {
    const double of_module = time(module, first);
    times.push_back(of_module / kTurn);
    speeds.push_back(time(plain, first) / of_module);
  }
  state.counters[name + "_us"] = Median(times);
  state.counters[name + "_speed"] = Median(speeds);
}

std::int64_t Hash(const Buffer& key) {
  std::uint32_t hash = 0;
  for (const std::uint8_t byte : key) hash ^= byte + 0x9E3779B9 + (hash << 6) + (hash >> 2);
  return hash;
}

void KeyValueStorage(benchmark::State& state) {
  using namespace data_storage;
  const QuietHost host;
  ObjectPtr<data_storage::IKeyValueStorage> storage;
  ThrowIfFailed(
      host.Make<IKeyValueStorageFactory>(CLSID_KeyValueStorageFactory)
          ->Create(wstring_t((host.data_folder() / "a.kvdb").u16string()), storage.Ref()));
  PlainDb db(host.data_folder() / "b.kvdb",
             "CREATE TABLE storage (id INTEGER PRIMARY KEY, keyhash INTEGER, keylob BLOB,"
             " valuelob BLOB); CREATE INDEX storage_key ON storage (keyhash);"
             "PRAGMA journal_mode = WAL; PRAGMA cache_size = 128; PRAGMA synchronous = FULL;");
  auto* update = db.Prepare("UPDATE storage SET valuelob = ?3 WHERE keyhash = ?1 AND keylob = ?2");
  auto* insert = db.Prepare("INSERT INTO storage (keyhash, keylob, valuelob) VALUES (?1, ?2, ?3)");
  auto* select =
      db.Prepare("SELECT rowid, valuelob FROM storage WHERE keyhash = ?1 AND keylob = ?2");

  std::vector<Buffer> keys;
  for (int i = 0; i < kValues; ++i) {
    const std::string key = "key " + std::to_string(i);
    keys.emplace_back(key.begin(), key.end());
  }
  const Buffer value(32);
  Buffer found;
  for (auto _ : state) {
    Compare(
        state, "set", kValues, [&](int i) { Require(storage->Set(keys[i], value) == sOk); },
        [&](int i) {
          const std::int64_t hash = Hash(keys[i]);
          db.Run(update, hash, keys[i], value);
          if (db.changes() == 0) db.Run(insert, hash, keys[i], value);
        });
    Compare(
        state, "get", kValues,
        [&](int i) { Require(storage->Get(keys[i], &found, nullptr) == sOk); },
        [&](int i) { Require(db.Run(select, Hash(keys[i]), keys[i]) != 0); });
  }
}
BENCHMARK(KeyValueStorage)->Iterations(1)->Unit(benchmark::kMillisecond);

void PersistentQueue(benchmark::State& state) {
  using namespace persistent_queue;
  const QuietHost host;
  const auto queues = host.Make<IQueueFactory>(CLSID_SqliteQueueFactory);
  ObjectPtr<IProducer> producer;
  ObjectPtr<IAckConsumer> consumer;
  ThrowIfFailed(queues->CreateProducer("", "q", 0, producer.Ref()));
  ThrowIfFailed(queues->CreateAckConsumer("", "q", consumer.Ref()));
  PlainDb db(host.data_folder() / "plain.db",
             "PRAGMA cache_size = 128; PRAGMA synchronous = OFF; PRAGMA journal_mode = WAL;"
             "CREATE TABLE info (name TEXT PRIMARY KEY, size INTEGER);"
             "CREATE TABLE q (isRead INTEGER, data BLOB); INSERT INTO info VALUES ('q', 0);");
  auto* begin = db.Prepare("BEGIN IMMEDIATE");
  auto* commit = db.Prepare("COMMIT");
  auto* size = db.Prepare("SELECT size FROM info WHERE name = 'q'");
  auto* resize = db.Prepare("UPDATE info SET size = size + ? WHERE name = 'q'");
  auto* insert = db.Prepare("INSERT INTO q (isRead, data) VALUES (0, ?)");
  auto* next = db.Prepare("SELECT rowid, data FROM q WHERE isRead = 0 ORDER BY rowid LIMIT 1");
  auto* mark = db.Prepare("UPDATE q SET isRead = 1 WHERE rowid = ?");
  auto* length = db.Prepare("SELECT length(data) FROM q WHERE rowid = ?");
  auto* remove = db.Prepare("DELETE FROM q WHERE rowid = ?");

  const Message message(100);
  Message taken;
  for (auto _ : state) {
    Compare(
        state, "push", kMessages, [&](int) { Require(producer->Push(message) == sOk); },
        [&](int) {
          db.Run(begin);
          db.Run(size);
          db.Run(insert, message);
          db.Run(resize, std::ssize(message));
          db.Run(commit);
        });
    Compare(
        state, "pop_ack", kMessages,
        [&](int) {
          MessageId id = 0;
          Require(consumer->Pop(&taken, &id) == sOk && consumer->Ack(id) == sOk);
        },
        [&](int) {
          db.Run(begin);
          const std::int64_t id = db.Run(next);
          db.Run(mark, id);
          db.Run(commit);
          db.Run(begin);
          const std::int64_t bytes = db.Run(length, id);
          db.Run(remove, id);
          db.Run(resize, -bytes);
          db.Run(commit);
        });
  }
}
BENCHMARK(PersistentQueue)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
