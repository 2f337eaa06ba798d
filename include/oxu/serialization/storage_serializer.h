// Storing described records (oxu/runtime/value/record.h) in storages: XML and JSON documents, the
// registry.
//
//   ObjectPtr<IStorageSerializer> serializer;  // a service of the root locator
//   result = serializer->Serialize(anyptr_view_t(settings), node.get());
//   result = node->Flush();
//
// Fields become values and child nodes with the names that they have in the record. A record that
// has gained or lost fields since can still be read: what the storage does not have keeps the value
// that it had.
//
// All operations may be used by several threads at once.
//
// A record is stored with its serid as the value "unique_id", and is not restored without it unless
// the options say so. That holds for files written by hand, too.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/descriptor.h>
#include <oxu/runtime/value/metainfo.h>
#include <oxu/serialization/serialization.h>
#include <oxu/serialization/storage.h>

namespace oxu {

// Use the IMetaInfoProvider of the locator for records whose descriptor they are not given.
inline constexpr FactoryClass CLSID_StorageSerializer{0x79131E29};
inline constexpr FactoryClass CLSID_StorageSerializerFactory{0x66053A85};

struct IStorageSerializer : Interface<0x16FB48D6> {
  // The node may hold an older state of the record.
  virtual result_t Serialize(const AnyRecordPointer& value, IStorage* node) = 0;
  virtual result_t SerializeObject(IStorage* node, const void* object,
                                   const StructureDescriptor* descriptor) = 0;

  // Restores into the record that `value` holds, or else makes one: of the type that its descriptor
  // or, without one, the storage names.
  virtual result_t Deserialize(anyptr_t* value, IStorage* node) = 0;
  // The same. A new record is in memory of the serializer's allocator.
  virtual result_t DeserializeObject(IStorage* node, void** object,
                                     const StructureDescriptor* descriptor) = 0;
};

enum StorageOptions : std::uint32_t {
  // Records are stored without their serids, or may have been. Those whose type the field doesn't
  // tell (any_record_t, a record in a variant_t) can then not be restored: they stay absent.
  eStorageSkipUniqueId = 0x1,
  // A field that the storage does not have ends the operation instead of being left out.
  eStorageStrictRestore = 0x2,
  // An optional is there when its value is.
  eStorageImplicitOptionals = 0x4,
};

// Answers the details of errors in `errors`, which may be null.
struct IStorageSerializer2 : Interface<0x7CC64BFF> {
  virtual result_t SerializeEx(const AnyRecordPointer& value, IStorage* node, std::uint32_t options,
                               IErrorDescription** errors) = 0;
  virtual result_t DeserializeEx(anyptr_t* value, IStorage* node, std::uint32_t options,
                                 IErrorDescription** errors) = 0;
};

// Serializers find the descriptors of records through `provider`, which may be null, and then, when
// `use_registry` is set, through the registry of the locator. CLSID_StorageSerializerFactory.
struct IStorageSerializerFactory : Interface<0xE2F30FB9> {
  virtual result_t CreateStorageSerializer(IMetaInfoProvider* provider, bool use_registry,
                                           IStorageSerializer2** out) = 0;
  virtual result_t CreateStorageSerializerWithTransformator(
      ISpecificDataTransformator* transformator, IStorageSerializer** out) = 0;
  virtual result_t CreateStorageSerializerEx(IMetaInfoProvider* provider, bool use_registry,
                                             ISpecificDataTransformator* transformator,
                                             IStorageSerializer2** out) = 0;
};

}  // namespace oxu
