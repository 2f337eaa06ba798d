// What a data source with kSecured takes its storages from.
#pragma once

#include <utility>

#include <oxu/host/private_folder.h>
#include <oxu/host/wide_path.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

// Makes storages that nobody but the process's user can read or change; eAccessDenied in folders
// that others may write. A missing folder is made for that user alone.
class SecuredStorages : public Implements<data_storage::IKeyValueStorageFactory> {
 public:
  explicit SecuredStorages(ObjectPtr<data_storage::IKeyValueStorageFactory> storages)
      : storages_(std::move(storages)) {}

  result_t Create(const wstring_t& path, data_storage::IKeyValueStorage** out) override {
    try {
      const auto file = weakly_canonical(absolute(NativePath(path)));
      MakePrivateFolder(file.parent_path());
      return MakePrivateFile(file) ? storages_->Create(path, out) : eAccessDenied;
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
