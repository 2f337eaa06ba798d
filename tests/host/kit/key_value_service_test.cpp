// The kit's keyed values over files that are of no use.
#include <optional>

#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/key_value_storage/key_value_service.h>
#include <oxu/key_value_storage/key_value_storage.h>

#include "support/processes.h"
#include "support/sqlite/shell.h"
#include "support/temporary_folder.h"

namespace oxu::host {
namespace {

// Ties one host to one folder and turns strings into byte ranges for its storage. host_ is
// declared before values_, so it is built first and goes last. Tests destroy one of these and
// build another on the same folder to see what reached the file.
class KeyValues {
 public:
  explicit KeyValues(const std::filesystem::path& folder)
      : host_({.data_folder = folder}), values_(host_.Get<IKeyValueStorage>()) {}

  result_t Set(const std::string& key, const std::string& value) {
    return values_->SetValue(Bytes(key), Bytes(value));
  }
  result_t Delete(const std::string& key) { return values_->DeleteValue(Bytes(key)); }
  // Empty for none.
  std::string Get(const std::string& key) {
    vector_t<std::uint8_t> value;
    const result_t result = values_->GetValue(Bytes(key), &value);
    EXPECT_TRUE(result == sOk || result == eNotFound) << result;
    return {value.begin(), value.end()};
  }

 private:
  static byte_range_t Bytes(const std::string& text) {
    const auto* const first = reinterpret_cast<const std::uint8_t*>(text.data());
    return {first, first + text.size()};
  }

  const Host host_;
  const ObjectPtr<IKeyValueStorage> values_;
};

// Flips bits in every third byte of [begin, end), stopping at the end of the file. 0x5A is not
// zero, so each byte it touches does change, while the size stays. For 100 and 4096 these are
// bytes 100, 103 and so on up to 4093.
std::string Damaged(std::string file, std::size_t begin, std::size_t end) {
  for (std::size_t at = begin; at < std::min(end, file.size()); at += 3) file[at] ^= 0x5A;
  return file;
}

TEST(KeyValueService, SetsADamagedFileAsideAndBeginsANewOne) {
  const TemporaryFolder sound;
  const auto key = [](int index) { return "key " + std::to_string(index); };
  constexpr int kCount = 100;
  {
    KeyValues values(sound.path());
    for (int index = 0; index < kCount; ++index) values.Set(key(index), std::string(500, 'v'));
    EXPECT_EQ(values.Get(key(1)), std::string(500, 'v'));
  }
  const std::string file = sound.Read("services.kvdb");
  // The values alone are 100 * 500 = 50,000 bytes, so a larger file shows that they were written
  // and that there are pages beyond 4096 to damage.
  ASSERT_GT(file.size(), 50'000u);
  const std::pair<const char*, std::string> kFiles[] = {
      {"no database", std::string(8192, 'x')},
      {"first half", file.substr(0, file.size() / 2)},
      {"first page", Damaged(file, 100, 4096)},
      {"later pages", Damaged(file, 4096, file.size())}};
  for (const auto& [name, bytes] : kFiles) {
    SCOPED_TRACE(name);
    const TemporaryFolder folder;
    folder.Write("services.kvdb", bytes);
    {
      KeyValues values(folder.path());
      for (int index = 0; index < kCount; ++index) {
        // What is read is left open, as undamaged pages may still yield an old value. Get itself
        // still demands sOk or eNotFound, and each write has to succeed whenever the damage is
        // found.
        values.Get(key(index));
        EXPECT_EQ(values.Set(key(index), "new"), sOk);
      }
      EXPECT_EQ(values.Delete(key(0)), sOk);
    }
    EXPECT_TRUE(exists(folder.path() / "services.kvdb.damaged"));
    KeyValues values(folder.path());
    EXPECT_EQ(values.Get(key(0)), "");
    EXPECT_EQ(values.Get(key(kCount - 1)), "new") << "the new file lasts";
  }
}

TEST(KeyValueService, ProcessesThatStartOnADamagedFileKeepEachOthersValues) {
  constexpr int kProcesses = 6;
  struct Journal {
    std::atomic<int> ready;
  };
  for (int round = 0; round < 10; ++round) {
    const TemporaryFolder folder;
    folder.Write("services.kvdb", std::string(8192, 'x'));
    KilledProcesses<Journal> processes;
    processes.RunToTheEnd(kProcesses, [&](int number) {
      const Host host({.data_folder = folder.path()});
      host.Get<data_storage::IKeyValueStorageFactory>();
      // Counts itself once, then polls every 100 microseconds until six are ready, so the
      // processes ask for the storage at about the same time and meet the damaged file together.
      for (++processes.journal().ready; processes.journal().ready < kProcesses;) usleep(100);
      const auto digit = static_cast<std::uint8_t>('0' + number);
      host.Get<IKeyValueStorage>()->SetValue({&digit, &digit + 1}, {&digit, &digit + 1});
    });
    KeyValues values(folder.path());
    for (const char* digit : {"0", "1", "2", "3", "4", "5"}) EXPECT_EQ(values.Get(digit), digit);
  }
}

TEST(KeyValueService, KeepsInMemoryWhatItCantWrite) {
  const TemporaryFolder folder;
  // A directory has the file's name, and the folder inside keeps it from being removed as an empty
  // one.
  create_directories(folder.path() / "services.kvdb" / "in the way");
  KeyValues values(folder.path());
  EXPECT_EQ(values.Get("a"), "");
  EXPECT_EQ(values.Set("a", "1"), sOk);
  EXPECT_EQ(values.Set("a", "2"), sOk);
  EXPECT_EQ(values.Get("a"), "2");
  EXPECT_EQ(values.Delete("a"), sOk);
  EXPECT_EQ(values.Delete("a"), eNotFound);
  EXPECT_EQ(values.Get("a"), "");
}

// As when the first to ask acts for a client, who may not open the file.
TEST(KeyValueService, OpensTheFileOnceThatIsPossible) {
  const TemporaryFolder folder;
  KeyValues(folder.path()).Set("a", "1");
  rename(folder.path() / "services.kvdb", folder.path() / "kept");
  create_directories(folder.path() / "services.kvdb" / "in the way");
  {
    KeyValues values(folder.path());
    EXPECT_EQ(values.Get("a"), "");
    EXPECT_EQ(values.Set("b", "1"), sOk);
    remove_all(folder.path() / "services.kvdb");
    rename(folder.path() / "kept", folder.path() / "services.kvdb");
    // The same host has to find the file now, though its earlier attempt failed.
    EXPECT_EQ(values.Get("a"), "1");
    EXPECT_EQ(values.Set("b", "2"), sOk);
  }
  EXPECT_EQ(KeyValues(folder.path()).Get("b"), "2");
}

TEST(KeyValueService, AValueThatCantBeDeletedNowIsNotBackLater) {
  const TemporaryFolder folder;
  const auto file = folder.path() / "services.kvdb", kept = folder.path() / "kept";
  KeyValues(folder.path()).Set("a", "1");
  rename(file, kept);
  create_directories(file / "in the way");
  KeyValues values(folder.path());
  // With the file out of reach the service can't know whether there is a value, so it agrees; the
  // second call finds the deletion remembered.
  EXPECT_EQ(values.Delete("a"), sOk);
  EXPECT_EQ(values.Delete("a"), eNotFound);
  remove_all(file);
  rename(kept, file);
  // The file that is back still holds "1" for the key, so the remembered deletion has to win over
  // it.
  EXPECT_EQ(values.Get("a"), "");
  EXPECT_EQ(values.Delete("a"), eNotFound);
  EXPECT_EQ(values.Get("a"), "");
}

// A write waits for ten seconds, and so does the first use of the file.
TEST(KeyValueService, WaitsOnceForAProcessThatLocksTheFile) {
  for (const bool is_open : {true, false}) {
    const TemporaryFolder folder;
    KeyValues values(folder.path());
    if (is_open) {
      values.Set("a", "1");
      values.Set("b", "1");
    }
    // The open transaction holds SQLite's write lock for as long as this connection lives.
    const ForeignConnection stopped(folder.path() / "services.kvdb",
                                    "create table other(a); begin immediate;");
    EXPECT_EQ(values.Delete("c"), sOk) << "it may be there";
    // The clock starts after the first delete, which may use up the wait. Five seconds is less
    // than one more wait of ten, so none of these calls may wait again.
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(values.Set("a", "3"), sOk);
    EXPECT_EQ(values.Delete("b"), sOk);
    EXPECT_EQ(values.Get("a") + values.Get("b") + values.Get("c"), "3");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
  }
}

}  // namespace
}  // namespace oxu::host
