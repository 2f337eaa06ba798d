// The service that stores described records in storages and restores them, and its factory.
#pragma once

#include <cstdint>

#include <oxu/serialization/storage_serializer.h>

#include "oxu/runtime/object/object.h"
#include "oxu/serialization/walker/serializer_base.h"

namespace oxu {

class StorageSerializer : public SerializerBase,
                          public Implements<IStorageSerializer, IStorageSerializer2> {
 public:
  // Provider and transformator may be null.
  explicit StorageSerializer(IServiceLocator* locator, IMetaInfoProvider* provider = nullptr,
                             bool use_registry = true,
                             ISpecificDataTransformator* transformator = nullptr)
      : SerializerBase(locator, provider, use_registry, transformator) {}

  result_t Serialize(const AnyRecordPointer& value, IStorage* node) override;
  result_t SerializeObject(IStorage* node, const void* object,
                           const StructureDescriptor* descriptor) override;
  result_t Deserialize(anyptr_t* value, IStorage* node) override;
  result_t DeserializeObject(IStorage* node, void** object,
                             const StructureDescriptor* descriptor) override;

  result_t SerializeEx(const AnyRecordPointer& value, IStorage* node, std::uint32_t options,
                       IErrorDescription** errors) override;
  result_t DeserializeEx(anyptr_t* value, IStorage* node, std::uint32_t options,
                         IErrorDescription** errors) override;

 private:
  result_t Store(const void* object, const StructureDescriptor* descriptor, IStorage* node,
                 std::uint32_t options, IErrorDescription** errors);
  result_t Restore(anyptr_t& value, IStorage* node, std::uint32_t options,
                   IErrorDescription** errors);
};

class StorageSerializerFactory : public Implements<IStorageSerializerFactory> {
 public:
  explicit StorageSerializerFactory(IServiceLocator* locator)
      : locator_(locator), tracer_(GetInterfaceOrThrow<ITracer>(locator)) {}

  result_t CreateStorageSerializer(IMetaInfoProvider* provider, bool use_registry,
                                   IStorageSerializer2** out) override;
  result_t CreateStorageSerializerWithTransformator(ISpecificDataTransformator* transformator,
                                                    IStorageSerializer** out) override;
  result_t CreateStorageSerializerEx(IMetaInfoProvider* provider, bool use_registry,
                                     ISpecificDataTransformator* transformator,
                                     IStorageSerializer2** out) override;

 private:
  const ObjectPtr<IServiceLocator> locator_;
  const ObjectPtr<ITracer> tracer_;
};

}  // namespace oxu
