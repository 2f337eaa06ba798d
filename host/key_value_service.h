// The keyed values that components keep between runs, in a file of the module's storages.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include <oxu/key_value_storage/key_value_service.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

// What it keeps can be had again, so it never stands in anybody's way: a damaged file is set aside
// as "NAME.damaged" and a new one begun, and what can't be written is kept in memory.
class KeyValueService : public Implements<IKeyValueStorage> {
 public:
  KeyValueService(ObjectPtr<data_storage::IKeyValueStorageFactory> factory,
                  std::filesystem::path path);

  result_t GetValue(byte_range_t key, data_storage::Buffer* value) override;
  result_t SetValue(byte_range_t key, byte_range_t value) override;
  result_t DeleteValue(byte_range_t key) override;

 private:
  void Open();
  void SetAside();
  // Runs `operation` on the storage, and once more on a new one when the file turns out damaged.
  template <class Operation>
  result_t Run(Operation operation);
  // The same for one that writes, which another process may hold up for seconds.
  template <class Operation>
  result_t Write(Operation operation);

  const ObjectPtr<data_storage::IKeyValueStorageFactory> factory_;
  const std::filesystem::path path_;

  std::mutex mutex_;
  ObjectPtr<data_storage::IKeyValueStorage> storage_;  // null while there can be no file
  std::uint64_t file_id_ = 0;
  std::chrono::steady_clock::time_point busy_until_;             // no opening or writing before
  std::map<std::string, std::optional<std::string>> unwritten_;  // without a text: deleted
};

}  // namespace oxu::host
