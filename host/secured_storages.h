// What a data source with kSecured takes its storages from.
#pragma once

#include <utility>

#include <oxu/host/private_folder.h>
#include <oxu/host/wide_path.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

// Makes storages only in folders that nobody but the process's user can reach, such as "%Data%";
// eAccessDenied elsewhere. A missing folder is made so.
class SecuredStorages : public Implements<data_storage::IKeyValueStorageFactory> {
 public:
  explicit SecuredStorages(ObjectPtr<data_storage::IKeyValueStorageFactory> storages)
      : storages_(std::move(storages)) {}

  result_t Create(const wstring_t& path, data_storage::IKeyValueStorage** out) override {
    try {
      const auto folder = absolute(NativePath(path)).parent_path();
      MakePrivateFolder(folder);
      return IsPrivateFolder(folder) ? storages_->Create(path, out) : eAccessDenied;
    } catch (const std::system_error&) {
      return ePathNotFound;
    }
  }
  result_t CreateInMemory(const wstring_t& base_path,
                          data_storage::IKeyValueStorage** out) override {
    return storages_->CreateInMemory(base_path, out);
  }

 private:
  const ObjectPtr<data_storage::IKeyValueStorageFactory> storages_;
};

}  // namespace oxu::host
