// What every serializer has, whatever it stores records in: the ways to find descriptors, and the
// caller's transformators. The walk over a record's fields is that of RecordWriter and
// RecordReader, from which a serializer derives one class each and makes an object for each call:
//
//   class StorageSerializer : public SerializerBase, public Implements<IStorageSerializer> {
//     result_t Serialize(const AnyRecordPointer& value, IStorage* node) override {
//       return Guarded(tracer(), nullptr, [&] {
//         return StorageWriter(*this, node).StoreObject(value.object(), *value.descriptor());
//       });
//     }
//   };
#pragma once

#include <cstdint>

#include <oxu/serialization/serialization.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

// How deep records may lie in each other, when they are stored and when they are restored. More is
// eInsufficientResources.
inline constexpr int kMostNestedRecords = 200;

// What the storages answer for something that they don't have.
constexpr bool IsAbsent(result_t result) {
  return result == eNotFound || result == eFileNotFound || result == ePathNotFound;
}

struct WalkOptions {
  bool skip_unique_id = false;      // records are stored without their serids, or may have been
  bool strict = false;              // what the medium does not have is an error
  bool implicit_optionals = false;  // an optional is there when its value is
  std::uint64_t most_memory = ~std::uint64_t{0};  // for all that restoring makes
};

class SerializerBase : public ObjectBase {
 public:
  // Provider and transformator may be null. The registry is the locator's, which may have none.
  SerializerBase(IServiceLocator* locator, IMetaInfoProvider* provider, bool use_registry,
                 ISpecificDataTransformator* transformator);

  using ObjectBase::allocator;
  using ObjectBase::tracer;

  bool CanFindMetaInfo() const { return provider_ || registry_; }
  // Asks the provider, then the registry. Null when neither knows the serid.
  const StructureDescriptor* GetMetaInfo(serid_t serid) const;

  // The field that names a record among others of its type, also when it is a base's; null when it
  // has none. `offset` is its place in the record.
  const FieldEntry* FindKeyField(const StructureDescriptor& descriptor,
                                 std::uint32_t* offset = nullptr) const;

  // Null when the caller gave none.
  ISpecificDataTransformator* data_transformator() const { return data_transformator_.get(); }
  IInterfaceTransformator* interface_transformator() const {
    return interface_transformator_.get();
  }

 protected:
  ~SerializerBase() = default;

 private:
  ObjectPtr<IMetaInfoProvider> provider_;
  ObjectPtr<IMetaInfoProvider> registry_;
  ObjectPtr<ISpecificDataTransformator> data_transformator_;
  ObjectPtr<IInterfaceTransformator> interface_transformator_;
};

}  // namespace oxu
