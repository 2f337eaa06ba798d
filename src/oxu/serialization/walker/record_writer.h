// The walk over a record that is to be stored. It goes through the fields by the record's
// descriptor and hands every value to the medium, which a derived class writes to: bytes, or a
// tree.
//
// What stands between a field and its value is dealt with here, once for all media: pointers,
// optional and enabled values, transformators, variants. One object serves one call of a
// serializer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/variant.h>

#include "oxu/serialization/walker/field_layer.h"
#include "oxu/serialization/walker/serializer_base.h"

namespace oxu {

class RecordWriter {
 public:
  // The record with its serid in front of it, which is called "unique_id".
  result_t StoreObject(const void* record, const StructureDescriptor& descriptor);

 protected:
  // The serializer must outlive the writer.
  explicit RecordWriter(const SerializerBase& serializer, WalkOptions options = {})
      : serializer_(serializer), options_(options) {}
  ~RecordWriter() = default;

  // What the medium has to do. Values come as references to where they stand.
  //
  // A field is left out when eMethodNotFound is answered, any other failure ends the operation.
  virtual result_t StoreValue(const FieldLayer& field, const variant_t& value) = 0;
  // An absent record is null and has no descriptor.
  virtual result_t StoreRecord(const FieldLayer& field, const void* record,
                               const StructureDescriptor* descriptor, RecordForm form) = 0;
  virtual result_t StoreVector(const FieldLayer& field, const void* vector) = 0;
  // The field has a codec. eNotImplemented: it is stored as if it had none.
  virtual result_t StoreCustomField(const FieldLayer& field, const void* value) = 0;

  // What the medium may do in its own way. These leave out texts that are not strings and values of
  // an any_t that are not records, and store a float as a double.
  virtual result_t StoreText(const FieldLayer& field, string_view_t text);
  virtual result_t StoreText(const FieldLayer& field, wstring_view_t text);
  virtual result_t StoreFloat(const FieldLayer& field, float value);
  virtual result_t StoreAnyValue(const FieldLayer& field, const types::any_t& value);
  virtual result_t StoreFields(const StructureDescriptor& descriptor, const void* record,
                               RecordLevel level);
  // Called for the innermost field first.
  virtual void OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                            result_t result) = 0;

  // What the medium may call.
  result_t StoreField(const FieldLayer& field, const void* value);
  // Calls store(entry, value) for each field of the record: what StoreFields does with StoreField,
  // for a medium that has short cuts past layers and variants.
  template <class Store>
  result_t ForEachField(const StructureDescriptor& descriptor, const void* record, Store store);
  // An element of a vector, as field.Element() describes it.
  result_t StoreElement(const FieldLayer& element, const void* value);
  // Calls store(element) for the address of each element. Those that eMethodNotFound is answered
  // for are left out, like fields.
  template <class Store>
  result_t StoreElements(const FieldLayer& field, const void* vector, Store store);
  // Of the record that a field holds in place; null when nobody knows it.
  const StructureDescriptor* GetDescriptor(const FieldLayer& field) const {
    return field.record ? field.record : serializer_.GetMetaInfo(field.type);
  }

  const SerializerBase& serializer() const { return serializer_; }
  // Of the element that is being stored, -1 outside of vectors.
  std::int32_t index() const { return index_; }

 private:
  result_t StoreLayer(const FieldLayer& field, const void* value);
  result_t StoreOptional(const FieldLayer& field, const void* value);
  result_t StoreSpecificData(const FieldLayer& field, const void* value);
  result_t StoreTransformed(const FieldLayer& field, const vector_t<std::uint8_t>& bytes);
  result_t StoreByKind(const FieldLayer& field, const void* value);
  result_t StoreInterface(const FieldLayer& field, IObject* object);
  result_t StoreBasicValue(const FieldLayer& field, const void* value);
  result_t StoreVariant(const FieldLayer& field, const variant_t& value);
  template <class Char>
  result_t StoreFixedString(const FieldLayer& field, const Char* text);
  result_t StoreAny(const FieldLayer& field, const types::any_t& value);

  const SerializerBase& serializer_;
  const WalkOptions options_;
  int depth_ = 0;
  std::int32_t index_ = -1;
};

template <class Store>
result_t RecordWriter::ForEachField(const StructureDescriptor& descriptor, const void* record,
                                    Store store) {
  if (depth_ == kMostNestedRecords) return eInsufficientResources;
  ++depth_;
  const std::int32_t outer_index = std::exchange(index_, -1);
  result_t failure = sOk;
  for (const FieldEntry* field = descriptor.fields; !field->IsEnd(); ++field) {
    const result_t result = store(*field, static_cast<const std::byte*>(record) + field->offset);
    if (Failed(result) && result != eMethodNotFound) {
      OnFieldError(descriptor, *field, result);
      failure = result;
      break;
    }
  }
  index_ = outer_index;
  --depth_;
  return failure;
}

template <class Store>
result_t RecordWriter::StoreElements(const FieldLayer& field, const void* vector, Store store) {
  std::uint32_t count = 0;
  if (const result_t result = field.elements->Size(vector, &count); Failed(result)) return result;
  for (std::uint32_t i = 0; i < count; ++i) {
    index_ = static_cast<std::int32_t>(i);
    void* element = nullptr;
    result_t result = field.elements->At(const_cast<void*>(vector), i, &element);
    if (Succeeded(result)) result = store(static_cast<const void*>(element));
    if (Failed(result) && result != eMethodNotFound) return result;
  }
  index_ = -1;
  return sOk;
}

}  // namespace oxu
