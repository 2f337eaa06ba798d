// The keyed values that components keep between runs, in a storage of the module.
#pragma once

#include <oxu/key_value_storage/key_value_service.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

class KeyValueService : public Implements<IKeyValueStorage> {
 public:
  explicit KeyValueService(ObjectPtr<data_storage::IKeyValueStorage> storage)
      : storage_(std::move(storage)) {}

  result_t GetValue(byte_range_t key, data_storage::Buffer* value) override {
    return storage_->Get(key, value, nullptr);
  }
  result_t SetValue(byte_range_t key, byte_range_t value) override {
    return storage_->Set(key, value);
  }
  result_t DeleteValue(byte_range_t key) override { return storage_->Delete(key); }

 private:
  const ObjectPtr<data_storage::IKeyValueStorage> storage_;
};

}  // namespace oxu::host
