// The factories of key-value storages: by full path, and by name within a root folder.
#pragma once

#include <mutex>

#include <oxu/key_value_storage/key_value_storage.h>

#include "oxu/runtime/object/object.h"

namespace data_storage {

using namespace oxu;

class KeyValueStorageFactory : public ObjectBase,
                               public Implements<IKeyValueStorageFactory, IKeyValueStorageFactoryEx,
                                                 IKeyValueStorageFileManager> {
 public:
  explicit KeyValueStorageFactory(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t Create(const wstring_t& path, IKeyValueStorage** out) override;
  result_t CreateInMemory(const wstring_t& base_path, IKeyValueStorage** out) override;
  result_t Create(const wstring_t& path, std::uint32_t flags, IKeyValueStorage** out) override;
  result_t Delete(const wstring_t& path) override;
  result_t SetReadOnlyMode(const wstring_t& path, bool read_only) override;
  result_t GetReadOnlyMode(const wstring_t& path, bool* read_only) override;
};

class KeyValueStorageFactoryWithSettings
    : public ObjectBase,
      public Implements<IIndexedKeyValueStorageFactory, IKeyValueStorageFactoryConstruct,
                        IKeyValueStorageFactorySettings> {
 public:
  explicit KeyValueStorageFactoryWithSettings(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t Create(const wstring_t& name, IKeyValueStorage** out) override;
  result_t Delete(const wstring_t& name) override;
  result_t Construct(const IndexedKeyValueStorageFactorySettings& settings) override;
  result_t SetSettings(const IndexedKeyValueStorageFactorySettings& settings) override;
  result_t GetSettings(IndexedKeyValueStorageFactorySettings* settings) override;

 protected:
  // Comes before each creation of a storage, under the lock.
  virtual void PrepareRoot(const wstring_t& root);

 private:
  result_t TakeSettings(const char* operation,
                        const IndexedKeyValueStorageFactorySettings& settings);
  wstring_t BuildStoragePath(const wstring_t& name, bool prepare_root);

  std::mutex lock_;
  IndexedKeyValueStorageFactorySettings settings_;
};

class SecuredKeyValueStorageFactoryWithSettings : public KeyValueStorageFactoryWithSettings {
 public:
  using KeyValueStorageFactoryWithSettings::KeyValueStorageFactoryWithSettings;

 private:
  void PrepareRoot(const wstring_t& root) override;
};

}  // namespace data_storage
