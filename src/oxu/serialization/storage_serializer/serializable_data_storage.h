// Keeps records by their keys; see <oxu/serialization/serializable_data_storage.h>.
#pragma once

#include <cstdint>
#include <mutex>

#include <oxu/serialization/serializable_data_storage.h>
#include <oxu/serialization/storage_serializer.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

class SerializableDataStorage : public ObjectBase, public Implements<ISerializableDataStorage> {
 public:
  SerializableDataStorage(IServiceLocator* locator, ObjectPtr<IStorageSerializer> serializer,
                          ObjectPtr<IStorage> node);

  result_t Load(const wstring_t& key, anyptr_t* value) override;
  result_t Save(const wstring_t& key, const AnyRecordPointer& value) override;
  result_t Remove(const wstring_t& key) override;
  result_t Contains(const wstring_t& key) override;
  result_t CreateEnumerator(ISerializableDataEnumerator** out) override;
  result_t Clear() override;

  // Runs operation(node, serializer) while no other operation runs, also of an enumerator.
  template <class Operation>
  result_t Run(Operation operation);

 private:
  template <class Operation>
  result_t RunWithName(const wstring_t& key, Operation operation);

  const ObjectPtr<IStorageSerializer> serializer_;
  const ObjectPtr<IStorage> node_;
  std::recursive_mutex mutex_;  // what stores a record may come back with other calls
};

class SerializableDataEnumerator : public Implements<ISerializableDataEnumerator> {
 public:
  SerializableDataEnumerator(IServiceLocator*, SerializableDataStorage* storage)
      : storage_(storage) {}

  result_t Reset() override;
  result_t MoveNext() override;
  result_t GetKey(wstring_t* key) override;
  result_t GetCurrent(wstring_t* key, anyptr_t* value) override;

 private:
  const ObjectPtr<SerializableDataStorage> storage_;
  std::uint32_t passed_ = 0;  // records, with the current one
};

class SerializableDataStorageFactory : public ObjectBase,
                                       public Implements<ISerializableDataStorageFactory> {
 public:
  using ObjectBase::ObjectBase;

  result_t CreateSerializableDataStorage(IStorage* node, ISerializableDataStorage** out) override;
};

}  // namespace oxu
