// Restores the records that StorageWriter has written, and what people have made of them since:
// anything may be missing, unless restoring is strict.
#pragma once

#include <cstdint>

#include "oxu/serialization/storage_serializer/storage_writer.h"
#include "oxu/serialization/walker/record_reader.h"

namespace oxu {

class StorageReader final : public RecordReader {
 public:
  StorageReader(const SerializerBase& serializer, IStorage* node, WalkOptions options,
                StorageErrors& errors)
      : RecordReader(serializer, options), place_{ObjectPtr<IStorage>(node)}, errors_(errors) {}

 private:
  // The node that fields or elements are read from.
  struct Place {
    ObjectPtr<IStorage> node = nullptr;
    // Of a list element, which a key may have named.
    ObjectPtr<IStorage> list = nullptr;
    std::uint32_t index = 0;
    bool is_entered = true;  // else the node is that of the record to restore next
  };

  result_t RestoreValue(const FieldLayer& field, variant_t& value) override;
  result_t RestoreRecord(const FieldLayer& field, RecordPlace& record, RecordForm form) override;
  result_t RestoreVector(const FieldLayer& field, void* vector) override;
  result_t RestoreCustomField(const FieldLayer& field, void* value) override;
  void OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                    result_t result) override;

  result_t CountElements(const FieldLayer& field, const FieldLayer& element, const void* vector,
                         std::uint32_t* count) const;
  result_t CountTypes(std::uint32_t* count) const;
  result_t RestoreListed(const FieldLayer& element, std::uint32_t index, void* value);
  template <class Restore>
  result_t RestoreIn(Place place, Restore restore);

  Place place_;
  StorageErrors& errors_;
};

}  // namespace oxu
