// Records as trees. Fields are values and child nodes of the record's node, by their names. Lists
// are nodes whose values or children are named by their index, "0007"; records that have a key are
// named by that instead, and then don't hold it.
//
// What stands beside a value has the name of the field with "_type", "_initialized" or "_enabled"
// behind it.
#pragma once

#include <utility>

#include <oxu/runtime/text/basic_string.h>

#include "oxu/serialization/walker/record_writer.h"
#include "oxu/serialization/walker/serialization_errors.h"

namespace oxu {

using StorageErrors = SerializationErrors<IStorageErrorLocation>;

class StorageWriter final : public RecordWriter {
 public:
  StorageWriter(const SerializerBase& serializer, IStorage* node, WalkOptions options,
                StorageErrors& errors)
      : RecordWriter(serializer, options),
        implicit_optionals_(options.implicit_optionals),
        place_(ObjectPtr<IStorage>(node)),
        errors_(errors) {}

 private:
  // The node that fields or elements are written to.
  struct Place {
    explicit Place(ObjectPtr<IStorage> node);

    ObjectPtr<IStorage> node;
    bool is_new;                      // nothing in it has to make room
    bool keeps_null = true;           // a list has a child for records that are absent, too
    const FieldEntry* key = nullptr;  // the field that the node is named by
  };

  result_t StoreValue(const FieldLayer& field, const variant_t& value) override;
  result_t StoreRecord(const FieldLayer& field, const void* record,
                       const StructureDescriptor* descriptor, RecordForm form) override;
  result_t StoreVector(const FieldLayer& field, const void* vector) override;
  result_t StoreCustomField(const FieldLayer& field, const void* value) override;
  result_t StoreFields(const StructureDescriptor& descriptor, const void* record,
                       RecordLevel level) override;
  void OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                    result_t result) override;

  void RemoveAbsentOptionals(const StructureDescriptor& descriptor, const void* record);
  result_t AddNode(const char* name, ObjectPtr<IStorage>& node);
  // The key is null when the record has none that can name a node.
  const FieldEntry* FindKey(const void* record, const StructureDescriptor& descriptor,
                            string_t* name) const;
  template <class Store>
  result_t StoreIn(Place place, Store store);

  const bool implicit_optionals_;
  Place place_;
  StorageErrors& errors_;
};

// The name of the value of a field.
string_t ValueName(const FieldLayer& field);

// The name of the node of a record. In lists of values of any type it differs from that of a value:
// some storages count values and nodes apart.
string_t RecordName(const FieldLayer& field, bool is_element);

// The type of such values stands beside them.
inline bool HasAnyType(const FieldLayer& field) {
  return field.type == kTypeVariant || field.type == kTypeAny;
}

}  // namespace oxu
