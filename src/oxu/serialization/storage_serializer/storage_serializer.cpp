#include "oxu/serialization/storage_serializer/storage_serializer.h"

#include "oxu/serialization/storage_serializer/storage_reader.h"
#include "oxu/serialization/storage_serializer/storage_writer.h"

namespace oxu {
namespace {

void Check(const void* argument, SourcePosition at = SourcePosition::Here()) {
  if (!argument) ThrowCheckFailed(at);
}

WalkOptions ToWalkOptions(std::uint32_t options) {
  return {.skip_unique_id = (options & eStorageSkipUniqueId) != 0,
          .strict = (options & eStorageStrictRestore) != 0,
          .implicit_optionals = (options & eStorageImplicitOptionals) != 0};
}

template <class Interface, class... Arguments>
result_t CreateSerializer(ITracer* tracer, Interface** out, Arguments... arguments) {
  return Guarded(tracer, "Can't create object",
                 [&] { *out = Object<StorageSerializer>::New(arguments...).relinquish(); });
}

}  // namespace

result_t StorageSerializer::Store(const void* object, const StructureDescriptor* descriptor,
                                  IStorage* node, std::uint32_t options,
                                  IErrorDescription** errors) {
  StorageErrors details(errors);
  if (!descriptor) return eInvalidArgument;
  StorageWriter writer(*this, node, ToWalkOptions(options), details);
  return details.Finish(writer.StoreObject(object, *descriptor));
}

result_t StorageSerializer::Restore(anyptr_t& value, IStorage* node, std::uint32_t options,
                                    IErrorDescription** errors) {
  StorageErrors details(errors);
  StorageReader reader(*this, node, ToWalkOptions(options), details);
  const StructureDescriptor wanted = value ? *value.descriptor() : StructureDescriptor();
  const result_t result = reader.RestoreObject(value, nullptr);
  if (IsAbsent(result) && details.empty()) {
    details.Add(result, ObjectPtr<IStorage>(node), wanted, {.name = "unique_id"}, -1);
  }
  return details.Finish(result);
}

result_t StorageSerializer::Serialize(const AnyRecordPointer& value, IStorage* node) {
  return Guarded(tracer(), nullptr, [&] {
    Check(node);
    Check(value.object());
    return Store(value.object(), value.descriptor(), node, 0, nullptr);
  });
}

result_t StorageSerializer::SerializeObject(IStorage* node, const void* object,
                                            const StructureDescriptor* descriptor) {
  return Guarded(tracer(), nullptr, [&] {
    Check(node);
    Check(object);
    return Store(object, descriptor, node, 0, nullptr);
  });
}

result_t StorageSerializer::Deserialize(anyptr_t* value, IStorage* node) {
  return Guarded(tracer(), nullptr, [&] {
    Check(node);
    return Restore(*value, node, 0, nullptr);
  });
}

result_t StorageSerializer::DeserializeObject(IStorage* node, void** object,
                                              const StructureDescriptor* descriptor) {
  return Guarded(tracer(), nullptr, [&] {
    Check(node);
    anyptr_t value;
    value.Attach(*object, descriptor, nullptr);
    const result_t result = Restore(value, node, 0, nullptr);
    if (Failed(result)) return result;
    *object = value.object();
    value.Attach(nullptr, nullptr, nullptr);  // the record is the caller's
    return result;
  });
}

result_t StorageSerializer::SerializeEx(const AnyRecordPointer& value, IStorage* node,
                                        std::uint32_t options, IErrorDescription** errors) {
  return Guarded(tracer(), nullptr, [&] {
    Check(node);
    Check(value.object());
    return Store(value.object(), value.descriptor(), node, options, errors);
  });
}

result_t StorageSerializer::DeserializeEx(anyptr_t* value, IStorage* node, std::uint32_t options,
                                          IErrorDescription** errors) {
  return Guarded(tracer(), nullptr, [&] {
    Check(node);
    return Restore(*value, node, options, errors);
  });
}

result_t StorageSerializerFactory::CreateStorageSerializer(IMetaInfoProvider* provider,
                                                           bool use_registry,
                                                           IStorageSerializer2** out) {
  return CreateSerializer(tracer_.get(), out, locator_.get(), provider, use_registry);
}

result_t StorageSerializerFactory::CreateStorageSerializerWithTransformator(
    ISpecificDataTransformator* transformator, IStorageSerializer** out) {
  return CreateSerializer(tracer_.get(), out, locator_.get(), nullptr, true, transformator);
}

result_t StorageSerializerFactory::CreateStorageSerializerEx(
    IMetaInfoProvider* provider, bool use_registry, ISpecificDataTransformator* transformator,
    IStorageSerializer2** out) {
  return CreateSerializer(tracer_.get(), out, locator_.get(), provider, use_registry,
                          transformator);
}

}  // namespace oxu
