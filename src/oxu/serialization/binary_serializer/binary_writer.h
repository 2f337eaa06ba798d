// Records as bytes: the values one after the other, in the order of the fields, without names and
// types. Numbers of 32 and 64 bits are varints, strings and vectors begin with their length, and
// nested records with their size, so that a reader with another descriptor can go on behind them.
#pragma once

#include <cstdint>

#include "oxu/serialization/binary_serializer/binary_output.h"
#include "oxu/serialization/walker/record_writer.h"
#include "oxu/serialization/walker/serialization_errors.h"

namespace oxu {

using BinaryErrors = SerializationErrors<IBinaryErrorLocation>;

class BinaryWriter final : public RecordWriter {
 public:
  BinaryWriter(const SerializerBase& serializer, BinaryOutput& output, std::uint32_t flags,
               BinaryErrors& errors)
      : RecordWriter(serializer), output_(output), flags_(flags), errors_(errors) {}

  // The header, if the flags ask for one, and the record.
  result_t Write(const void* record, const StructureDescriptor& descriptor);

 private:
  result_t StoreValue(const FieldLayer& field, const variant_t& value) override;
  result_t StoreRecord(const FieldLayer& field, const void* record,
                       const StructureDescriptor* descriptor, RecordForm form) override;
  result_t StoreVector(const FieldLayer& field, const void* vector) override;
  result_t StoreCustomField(const FieldLayer& field, const void* value) override;
  result_t StoreText(const FieldLayer& field, string_view_t text) override;
  result_t StoreText(const FieldLayer& field, wstring_view_t text) override;
  result_t StoreFloat(const FieldLayer& field, float value) override;
  result_t StoreAnyValue(const FieldLayer& field, const types::any_t& value) override;
  result_t StoreFields(const StructureDescriptor& descriptor, const void* record,
                       RecordLevel level) override;
  void OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                    result_t result) override;

  result_t WriteHeader();
  result_t WriteFields(const StructureDescriptor& descriptor, const void* record);
  // Short cuts for the common fields: they write what the walk through layers and variants would.
  result_t WriteField(const FieldEntry& field, const void* value);
  result_t WriteOptional(const FieldEntry& field, const FieldExtension& extension,
                         const void* value);
  // These two answer eNotImplemented for a type that has none.
  result_t WritePlainValue(std::uint32_t type, const void* value);
  result_t WritePlainVariant(const variant_t& value);

  result_t WriteValue(const variant_t& value, bool lasts);
  result_t WriteText(string_view_t text);
  result_t WriteText(wstring_view_t text);
  result_t WriteBytes(const void* bytes, std::size_t size, bool lasts);

  BinaryOutput& output_;
  const std::uint32_t flags_;
  BinaryErrors& errors_;
};

// Whether the record begins with its size or the place of its end.
constexpr bool HasRecordEnd(std::uint32_t flags, RecordLevel level) {
  if (flags & eBinaryNoRecordSizes) return false;
  return level != RecordLevel::kObject || (flags & eBinaryAbsoluteRecordEnds) != 0;
}

}  // namespace oxu
