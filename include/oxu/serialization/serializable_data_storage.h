// Described records (oxu/runtime/value/record.h) by their keys, kept as the children of one storage
// node.
//
//   ObjectPtr<ISerializableDataStorage> accounts;
//   factory->CreateSerializableDataStorage(node.get(), accounts.Ref());
//   accounts->Save(u"anna", anyptr_view_t(account));
//
// Some nodes take different keys for the same: those of the registry "Anna" and "anna", those of XML
// "10" and "item_10", and all of them two that differ only after a NUL character.
//
// A key that is not there is ePathNotFound, or eNotFound in a JSON storage. All operations may be
// used by several threads at once.
#pragma once

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/any.h>
#include <oxu/serialization/storage.h>

namespace oxu {

// Needs IStorageSerializer, under the key CLSID_StorageSerializer.
inline constexpr FactoryClass CLSID_SerializableDataStorageFactory{0x3138F78D};

// Stands before the first record at first. Records that are saved or removed meanwhile change what
// comes next.
struct ISerializableDataEnumerator : Interface<0xA548C767> {
  virtual result_t Reset() = 0;
  // sFalse after the last record.
  virtual result_t MoveNext() = 0;
  // eOutOfRange where there is no record.
  virtual result_t GetKey(wstring_t* key) = 0;
  virtual result_t GetCurrent(wstring_t* key, anyptr_t* value) = 0;
};

struct ISerializableDataStorage : Interface<0xDE276F45> {
  virtual result_t Load(const wstring_t& key, anyptr_t* value) = 0;
  // When the record can't be stored, the one with that key stays as it was.
  virtual result_t Save(const wstring_t& key, const AnyRecordPointer& value) = 0;
  virtual result_t Remove(const wstring_t& key) = 0;
  virtual result_t Contains(const wstring_t& key) = 0;  // sOk or sFalse
  virtual result_t CreateEnumerator(ISerializableDataEnumerator** out) = 0;
  virtual result_t Clear() = 0;
};

// Storages take the storage serializer from their locator.
struct ISerializableDataStorageFactory : Interface<0x6E70FD8A> {
  virtual result_t CreateSerializableDataStorage(IStorage* node,
                                                 ISerializableDataStorage** out) = 0;
};

}  // namespace oxu
