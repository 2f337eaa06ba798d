#include "oxu/serialization/storage_serializer/storage_writer.h"

#include <oxu/runtime/text/text_convert.h>
#include <oxu/serialization/field_codec.h>

#include "oxu/serialization/storage/index_name.h"
#include "oxu/serialization/storage/node_key.h"

namespace oxu {
namespace {

bool IsPlainWideString(const FieldLayer& field) {
  return field.type == kTypeWideString && field.kind() == ValueKind::Basic && !field.HasLayers() &&
         !field.codec;
}

// Deletes it, except in storages where every call adds a value.
result_t SetEmptyValue(IStorage& node, const char* name) {
  const variant_t nothing{};
  return node.SetValue(name, &nothing, nullptr);
}

// Whether this is the type of a variant that is not stored as a value.
bool TellsOfNoValue(const FieldLayer& field, const variant_t& value) {
  const auto* const tag = value.get_if<std::uint32_t>();
  return field.type == kTypeVariant && *field.suffix && tag &&
         (*tag == types::kVariantEmpty || *tag == types::kVariantNull ||
          *tag == types::kVariantRecord);
}

}  // namespace

string_t ValueName(const FieldLayer& field) {
  string_t name(field.name);
  name += field.suffix;
  return name;
}

string_t RecordName(const FieldLayer& field, bool is_element) {
  string_t name(field.name);
  if (is_element && HasAnyType(field)) name += "_value";
  return name;
}

StorageWriter::Place::Place(ObjectPtr<IStorage> storage) : node(std::move(storage)) {
  std::uint32_t nodes = 0;
  std::uint32_t values = 0;
  is_new = Succeeded(node->GetNodesCount(&nodes)) && nodes == 0 &&
           Succeeded(node->GetValuesCount(&values)) && values == 0;
}

template <class Store>
result_t StorageWriter::StoreIn(Place place, Store store) {
  std::swap(place_, place);
  const result_t result = store();
  std::swap(place_, place);
  return result;
}

// Storages and transformators of hosts need not know references, so they get the value itself.
result_t StorageWriter::StoreValue(const FieldLayer& field, const variant_t& value) {
  if (field.entry && field.entry == place_.key) return sOk;
  const string_t name = ValueName(field);
  IStorage& node = *place_.node;
  variant_t copy;
  copy.AssignTyped(value.data(), value.value_tag());
  result_t result = node.SetValue(name.c_str(), &copy, field.transformator());
  // In JSON a node of that name may be in the way.
  if (result == eInvalidType && !place_.is_new && Succeeded(node.RemoveNode(name.c_str()))) {
    result = node.SetValue(name.c_str(), &copy, field.transformator());
  }
  // Some storages don't keep the names of list elements but count them.
  if (Succeeded(result) && index() >= 0 && TellsOfNoValue(field, value)) {
    SetEmptyValue(node, field.name);
  }
  return result;
}

// Replaces the old node or, in JSON, the old value of that name.
result_t StorageWriter::AddNode(const char* name, ObjectPtr<IStorage>& node) {
  if (!place_.is_new) {
    result_t result = place_.node->RemoveNode(name);
    if (result == eInvalidType) result = SetEmptyValue(*place_.node, name);
    if (Failed(result) && !IsAbsent(result)) return result;
  }
  return place_.node->AddNode(name, node.Ref());
}

const FieldEntry* StorageWriter::FindKey(const void* record, const StructureDescriptor& descriptor,
                                         string_t* name) const {
  std::uint32_t offset = 0;
  const FieldEntry* const key = serializer().FindKeyField(descriptor, &offset);
  if (!key || !IsPlainWideString(FieldLayer(*key))) return nullptr;
  const void* const text = static_cast<const std::byte*>(record) + offset;
  *name = text::ToUtf8(*static_cast<const wstring_t*>(text));
  return CanNameNode(*name) ? key : nullptr;
}

result_t StorageWriter::StoreRecord(const FieldLayer& field, const void* record,
                                    const StructureDescriptor* descriptor, RecordForm) {
  const bool is_element = index() >= 0;
  ObjectPtr<IStorage> node;
  const FieldEntry* key = nullptr;
  result_t result = eInvalidArgument;
  if (is_element && !HasAnyType(field)) {
    if (!record && !place_.keeps_null) return sOk;
    string_t name;
    if (record) key = FindKey(record, *descriptor, &name);
    if (key) result = AddNode(name.c_str(), node);
  }
  // Not every storage takes every name.
  if (result == eInvalidArgument || result == eInvalidPathName) {
    key = nullptr;
    result = AddNode(RecordName(field, is_element).c_str(), node);
  }
  if (Failed(result) || !record) return result;
  Place place(std::move(node));
  place.key = key;
  return StoreIn(std::move(place), [&] { return StoreObject(record, *descriptor); });
}

result_t StorageWriter::StoreVector(const FieldLayer& field, const void* vector) {
  ObjectPtr<IStorage> node;
  const result_t result = AddNode(field.name, node);
  if (Failed(result)) return result;
  Place place(std::move(node));
  place.keeps_null = field.IsArray();
  return StoreIn(std::move(place), [&] {
    FieldLayer element = field.Element();
    return StoreElements(field, vector, [&](const void* value) {
      const auto name = IndexName(index());
      element.name = name.c_str();
      return StoreElement(element, value);
    });
  });
}

result_t StorageWriter::StoreFields(const StructureDescriptor& descriptor, const void* record,
                                    RecordLevel level) {
  if (implicit_optionals_ && !place_.is_new) RemoveAbsentOptionals(descriptor, record);
  return RecordWriter::StoreFields(descriptor, record, level);
}

// Without a value that says so, only their absence tells that they are.
void StorageWriter::RemoveAbsentOptionals(const StructureDescriptor& descriptor,
                                          const void* record) {
  for (const FieldEntry* entry = descriptor.fields; !entry->IsEnd(); ++entry) {
    const FieldLayer field(*entry);
    const auto* const value = static_cast<const std::uint8_t*>(record) + field.entry->offset;
    if (!field.Has(kFieldIsOptional) || value[field.value_size()] != 0) continue;
    SetEmptyValue(*place_.node, field.name);
    if (HasAnyType(field)) {
      SetEmptyValue(*place_.node, ValueName(field.Companion("_type")).c_str());
    }
    place_.node->RemoveNode(field.name);
  }
}

result_t StorageWriter::StoreCustomField(const FieldLayer& field, const void* value) {
  IStorage* const node = place_.node.get();
  const IExtendedFieldCodec* const extended = field.extended_codec();
  return extended ? extended->StoreValue(serializer().GetServiceLocator(), value, node)
                  : field.codec->StoreValue(value, node);
}

void StorageWriter::OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                                 result_t result) {
  errors_.Add(result, place_.node, descriptor, field, index());
}

}  // namespace oxu
