// The service that stores described records as bytes and restores them, and its factories.
#pragma once

#include <cstdint>

#include <oxu/serialization/serialization.h>

#include "oxu/runtime/object/object.h"
#include "oxu/serialization/binary_serializer/binary_writer.h"
#include "oxu/serialization/walker/serializer_base.h"

namespace oxu {

// One object stands behind four interfaces, and its methods differ mainly in how bytes and
// failures travel. Those that return result_t hand back a code, some with an IErrorDescription
// beside it; those that return a vector or void have no such channel, so a caller must not expect
// a code from them.
class BinarySerializer : public SerializerBase,
                         public Implements<IBinarySerializer, IBinarySerializerEx,
                                           detail::IBinarySerializer4, IBinarySerializerHelper> {
 public:
  // Same as the full constructor with no provider, reserved 0, the registry switched on and no
  // transformator.
  explicit BinarySerializer(IServiceLocator* locator)
      : BinarySerializer(locator, nullptr, 0, true, nullptr) {}
  // `reserved` must be 0 or 1. Provider and transformator may be null.
  BinarySerializer(IServiceLocator* locator, IMetaInfoProvider* provider, std::uint32_t reserved,
                   bool use_registry, ISpecificDataTransformator* transformator);

  result_t SerializeToBuffer(const AnyRecordPointer& value, IAllocator* allocator,
                             std::uint8_t** data, std::uint32_t* size,
                             std::uint32_t flags) override;
  // Takes object and descriptor apart instead of an AnyRecordPointer. There is no flags parameter,
  // so a caller who must choose the format needs SerializeToBuffer.
  result_t SerializeObjectToBuffer(const void* object, const StructureDescriptor* descriptor,
                                   IAllocator* allocator, std::uint8_t** data,
                                   std::uint32_t* size) override;
  // The range comes by value, so the caller's copy stays as it was and the length read can only
  // come back through `consumed`. DeserializeFromRange takes a pointer to its range instead.
  result_t DeserializeFromBuffer(byte_range_t bytes, anyptr_t* value, std::uint32_t* consumed,
                                 std::uint32_t flags) override;
  result_t DeserializeObjectFromBuffer(const std::uint8_t* data, std::uint32_t size, void** object,
                                       const StructureDescriptor* descriptor) override;

  // Options are const for writing, but a mutable pointer in the methods that read, so there they
  // can also carry values back to the caller.
  result_t SerializeToRange(const AnyRecordPointer& value, IAllocator* allocator,
                            const BinaryOptions& options, ByteRange* range,
                            IErrorDescription** errors) override;
  result_t GetSerializedSize(const AnyRecordPointer& value, const BinaryOptions& options,
                             std::uint32_t* size, IErrorDescription** errors) override;
  result_t DeserializeFromRange(anyptr_t* value, BinaryOptions* options, byte_range_t* range,
                                IErrorDescription** errors) override;

  result_t SerializeToStorage(const AnyRecordPointer& value, const BinaryOptions& options,
                              IDataStreamStorage* storage, IErrorDescription** errors) override;
  result_t DeserializeFromStorage(anyptr_t* value, BinaryOptions* options,
                                  IDataStreamStorage* storage, IErrorDescription** errors) override;

  vector_t<std::uint8_t> SerializeToVector(const AnyRecordPointer& value,
                                           std::uint32_t flags) override;
  // The pointer carries no type, so `serid` must belong to the type the object really has; a wrong
  // one would have its memory read by another layout.
  vector_t<std::uint8_t> SerializeByIdToVector(const void* object, serid_t serid,
                                               std::uint32_t flags) override;
  void DeserializeFromRangeOrThrow(byte_range_t bytes, anyptr_t* value,
                                   std::uint32_t flags) override;
  // Takes void* and not void**, so the caller provides the object that is to be filled.
  void DeserializeByIdFromRange(byte_range_t bytes, void* object, serid_t serid,
                                std::uint32_t flags) override;

 private:
  // A record without its static type. Both pointers are borrowed, so record and descriptor must
  // outlive the call that gets them, and they must match each other.
  struct Place {
    const void* object;
    const StructureDescriptor* descriptor;
  };

  result_t Serialize(Place record, BinaryOutput& output, std::uint32_t flags,
                     IErrorDescription** errors);
  result_t SerializeToBlock(Place record, IAllocator* allocator, std::uint8_t** data,
                            std::uint32_t* size, std::uint32_t flags, IErrorDescription** errors);
  // Shortens the range to what was read.
  result_t Deserialize(byte_range_t* bytes, anyptr_t& value, BinaryOptions* options,
                       IErrorDescription** errors);
  const StructureDescriptor* GetMetaInfoOrThrow(serid_t serid,
                                                SourcePosition at = SourcePosition::Here()) const;
};

class BinarySerializerFactory : public Implements<IBinarySerializerFactory> {
 public:
  // The tracer is fetched here once, so a locator that can't supply it makes construction fail and
  // not some later call. Both members start from the parameter, so their order doesn't matter.
  explicit BinarySerializerFactory(IServiceLocator* locator)
      : locator_(locator), tracer_(GetInterfaceOrThrow<ITracer>(locator)) {}

  result_t CreateBinarySerializer(IMetaInfoProvider* provider, std::uint32_t reserved,
                                  bool use_registry, IBinarySerializerEx** out) override;

 private:
  const ObjectPtr<IServiceLocator> locator_;
  const ObjectPtr<ITracer> tracer_;
};

class BinarySerializerFactory2 : public Implements<IBinarySerializerFactory2> {
 public:
  explicit BinarySerializerFactory2(IServiceLocator* locator)
      : locator_(locator), tracer_(GetInterfaceOrThrow<ITracer>(locator)) {}

  // Takes nothing but the transformator and answers with the basic interface; a caller who needs a
  // provider or IBinarySerializerEx uses CreateBinarySerializerEx.
  result_t CreateBinarySerializerWithTransformator(ISpecificDataTransformator* transformator,
                                                   IBinarySerializer** out) override;
  result_t CreateBinarySerializerEx(IMetaInfoProvider* provider, std::uint32_t reserved,
                                    bool use_registry, ISpecificDataTransformator* transformator,
                                    IBinarySerializerEx** out) override;

 private:
  const ObjectPtr<IServiceLocator> locator_;
  const ObjectPtr<ITracer> tracer_;
};

}  // namespace oxu
