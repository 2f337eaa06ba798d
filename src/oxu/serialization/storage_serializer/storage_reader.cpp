#include "oxu/serialization/storage_serializer/storage_reader.h"

#include <utility>

#include <oxu/serialization/field_codec.h>

#include "oxu/serialization/storage/index_name.h"
#include "oxu/serialization/storage/node_key.h"

namespace oxu {

template <class Restore>
result_t StorageReader::RestoreIn(Place place, Restore restore) {
  std::swap(place_, place);
  const result_t result = restore();
  std::swap(place_, place);
  return result;
}

result_t StorageReader::RestoreValue(const FieldLayer& field, variant_t& value) {
  const result_t result =
      place_.node->GetValue(ValueName(field).c_str(), &value, field.transformator());
  if (!IsAbsent(result) || !place_.list || !field.Has(kFieldIsKey)) return result;
  auto* const key = value.get_if<wstring_t>();
  string_t name;
  if (!key || Failed(ReadNodeName(*place_.list, place_.index, &name))) return result;
  *key = ToKey(*place_.list, name);
  return sOk;
}

result_t StorageReader::RestoreRecord(const FieldLayer& field, RecordPlace& record,
                                      RecordForm form) {
  if (!std::exchange(place_.is_entered, true)) return RestoreObject(record, form);
  Place place;
  const bool is_element = index() >= 0;
  result_t result = place_.node->GetNode(RecordName(field, is_element).c_str(), place.node.Ref());
  if (IsAbsent(result) && field.former_name()) {
    result = place_.node->GetNode(field.former_name(), place.node.Ref());
  }
  if (Failed(result)) return result;
  return RestoreIn(std::move(place), [&] { return RestoreObject(record, form); });
}

result_t StorageReader::RestoreVector(const FieldLayer& field, void* vector) {
  Place place;
  const result_t found = place_.node->GetNode(field.name, place.node.Ref());
  if (Failed(found)) return found;
  return RestoreIn(std::move(place), [&] {
    FieldLayer element = field.Element();
    std::uint32_t count = 0;
    const result_t counted = CountElements(field, element, vector, &count);
    if (Failed(counted)) return counted;
    return RestoreElements(field, vector, count, [&](std::uint32_t index, void* value) {
      const auto name = IndexName(index);
      element.name = name.c_str();
      const result_t result = element.kind() == ValueKind::Basic
                                  ? RestoreElement(element, value)
                                  : RestoreListed(element, index, value);
      // What is missing keeps its place.
      const bool is_missing = IsAbsent(result) || result == eMethodNotFound;
      return is_missing && !options().strict ? sOk : result;
    });
  });
}

// An array has as many elements as ever, whatever is stored.
result_t StorageReader::CountElements(const FieldLayer& field, const FieldLayer& element,
                                      const void* vector, std::uint32_t* count) const {
  if (field.IsArray()) return field.elements->Size(vector, count);
  if (element.kind() != ValueKind::Basic) return place_.node->GetNodesCount(count);
  if (HasAnyType(element)) return CountTypes(count);
  const result_t result = place_.node->GetValuesCount(count);
  if (Failed(result) || options().strict) return result;
  // People may have added values with names of their own.
  const auto is_missing = [&](std::uint32_t index) {
    variant_t value;
    return IsAbsent(place_.node->GetValue(IndexName(index).c_str(), &value, nullptr));
  };
  while (*count > 0 && is_missing(*count - 1)) --*count;
  return result;
}

// The types are always there; a value that is empty, or a record, is not.
result_t StorageReader::CountTypes(std::uint32_t* count) const {
  std::uint32_t values = 0;
  result_t result = place_.node->GetValuesCount(&values);
  *count = 0;
  string_t name;
  for (std::uint32_t index = 0; Succeeded(result) && index < values; ++index) {
    result = ReadValueName(*place_.node, index, &name);
    *count += name.ends_with("_type");
  }
  return result;
}

// By its index, since several elements may have the same key.
result_t StorageReader::RestoreListed(const FieldLayer& element, std::uint32_t index, void* value) {
  Place place{.list = place_.node, .index = index, .is_entered = false};
  const result_t result = place_.node->GetNode(index, place.node.Ref());
  if (Failed(result)) return result;
  return RestoreIn(std::move(place), [&] { return RestoreElement(element, value); });
}

result_t StorageReader::RestoreCustomField(const FieldLayer& field, void* value) {
  IStorage* const node = place_.node.get();
  const IExtendedFieldCodec* const extended = field.extended_codec();
  return extended ? extended->RestoreValue(serializer().GetServiceLocator(), value, node)
                  : field.codec->RestoreValue(value, node);
}

void StorageReader::OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                                 result_t result) {
  errors_.Add(result, place_.node, descriptor, field, index());
}

}  // namespace oxu
