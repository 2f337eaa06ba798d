#include <oxu/host/key_value_service.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <oxu/host/wide_path.h>

namespace oxu::host {
namespace {

using Clock = std::chrono::steady_clock;

// The bytes of a database by which SQLite's processes keep each other out.
constexpr off_t kSqliteLocks = 0x40000000;
constexpr off_t kSqliteLocksSize = 512;

// So long nobody waits again for a process that has held one of them up.
constexpr std::chrono::minutes kPause(1);

// 0 when there is no file.
std::uint64_t FileId(const std::filesystem::path& path) {
  struct stat file {};
  return stat(path.c_str(), &file) == 0 ? file.st_ino : 0;
}

std::string ToText(byte_range_t bytes) { return {bytes.begin(), bytes.end()}; }

}  // namespace

KeyValueService::KeyValueService(ObjectPtr<data_storage::IKeyValueStorageFactory> factory,
                                 std::filesystem::path path)
    : factory_(std::move(factory)), path_(std::move(path)) {}

void KeyValueService::Open() {
  const auto begin = Clock::now();
  const wstring_t path(WidePath(path_));
  file_id_ = FileId(path_);
  result_t result = factory_->Create(path, storage_.Ref());
  if (result == eBasesCorrupted) {
    SetAside();
    result = factory_->Create(path, storage_.Ref());
  }
  file_id_ = Succeeded(result) ? FileId(path_) : 0;
  const bool has_waited = Clock::now() - begin > std::chrono::seconds(5);
  if (Failed(result) && has_waited) busy_until_ = Clock::now() + kPause;
}

// Unless another process has just done so. SQLite's own lock keeps all others from opening the file
// meanwhile: one that had begun would take the log of the new database for its own, and empty it.
// Somebody may hold the file for good, so nobody waits longer than a second.
void KeyValueService::SetAside() {
  storage_.reset();
  if (FileId(path_) != file_id_) return;
  const int file = open(path_.c_str(), O_RDWR | O_CLOEXEC);
  struct flock lock {};
  lock.l_type = F_WRLCK;
  lock.l_start = kSqliteLocks;
  lock.l_len = kSqliteLocksSize;
  for (int i = 0; i < 100 && file >= 0 && fcntl(file, F_OFD_SETLK, &lock) != 0; ++i) usleep(10'000);
  if (FileId(path_) == file_id_) {
    // The database goes last: from then on another process may begin a new one, with its own log.
    for (const char* part : {"-wal", "-shm", ""}) {
      const std::string name = path_.string() + part;
      std::error_code missing;
      std::filesystem::rename(name, path_.string() + ".damaged" + part, missing);
    }
  }
  close(file);
}

template <class Operation>
result_t KeyValueService::Run(Operation operation) {
  // Who came before may have acted for a client, who must not open the file.
  if (!storage_ && Clock::now() >= busy_until_) Open();
  if (!storage_) return eNotFound;
  const result_t result = operation(*storage_);
  if (result != eBasesCorrupted) return result;
  SetAside();
  Open();
  return storage_ ? operation(*storage_) : eNotFound;
}

template <class Operation>
result_t KeyValueService::Write(Operation operation) {
  if (Clock::now() < busy_until_) return eUnspecified;
  const result_t result = Run(operation);
  if (result == eUnexpected || result == eUnspecified) {
    busy_until_ = Clock::now() + kPause;
  }
  return storage_ ? result : eUnspecified;  // nobody has looked
}

result_t KeyValueService::GetValue(byte_range_t key, data_storage::Buffer* value) {
  const std::lock_guard lock(mutex_);
  const auto found = unwritten_.find(ToText(key));
  if (found == unwritten_.end()) {
    return Run([&](auto& storage) { return storage.Get(key, value, nullptr); });
  }
  if (!found->second) return eNotFound;
  *value = data_storage::Buffer(found->second->begin(), found->second->end());
  return sOk;
}

result_t KeyValueService::SetValue(byte_range_t key, byte_range_t value) {
  const std::lock_guard lock(mutex_);
  const result_t result = Write([&](auto& storage) { return storage.Set(key, value); });
  if (Succeeded(result)) {
    unwritten_.erase(ToText(key));
  } else {
    unwritten_[ToText(key)] = ToText(value);
  }
  return sOk;
}

result_t KeyValueService::DeleteValue(byte_range_t key) {
  const std::lock_guard lock(mutex_);
  const auto [unwritten, is_new] = unwritten_.try_emplace(ToText(key));
  const bool was_set = unwritten->second.has_value(), was_deleted = !is_new && !was_set;
  unwritten->second.reset();
  const result_t result = Write([&](auto& storage) { return storage.Delete(key); });
  if (Succeeded(result) || result == eNotFound) unwritten_.erase(unwritten);
  return was_deleted || (result == eNotFound && !was_set) ? eNotFound : sOk;
}

}  // namespace oxu::host
