// A field while the walk over a record takes off its layers: the pointer to the value, the optional
// around it, the vector. The descriptor itself is never changed.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/descriptor.h>
#include <oxu/runtime/value/variant.h>
#include <oxu/runtime/value/vector.h>
#include <oxu/serialization/field_codec.h>

namespace oxu {

// What a field of the kind RecordReference holds.
struct RecordHolder {
  void* object = nullptr;
  serid_t serid = 0;
  IAllocator* allocator = nullptr;  // with a reference; null when the record is someone else's
};

// How a record is stored.
enum class RecordForm {
  kInPlace,    // it is always there, and its type is that of the field
  kReference,  // it may be absent, and is stored with its type
};

// Whose fields are stored or restored.
enum class RecordLevel {
  kObject,  // of a record that is stored with its serid in front of it
  kInline,  // of one whose fields are stored as if they were the outer record's
  kNested,  // for codecs that store their nested records in another way
};

// Basic types above this one have no variant of their own.
inline constexpr std::uint32_t kLastVariantType = 65;

// The tags of the variants that can hold values of the basic types.
inline constexpr auto kVariantTags = [] {
  std::array<std::uint8_t, kLastVariantType + 1> tags = {};
  const auto set = [&](types::VariantTag tag, std::initializer_list<std::uint32_t> held) {
    for (const std::uint32_t type : held) tags[type] = static_cast<std::uint8_t>(tag);
  };
  set(types::kVariantBool, {6, kTypeBool});
  set(types::kVariantInt8, {kTypeChar, kTypeInt8});
  set(types::kVariantInt16, {kTypeInt16});
  set(types::kVariantInt32, {13, kTypeInt32, 53, 54});
  set(types::kVariantInt64, {kTypeInt64});
  set(types::kVariantUint8, {2});
  set(types::kVariantUint16, {3, 8});
  set(types::kVariantUint32, {4, 11, 14, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 60, 61, 62, 63});
  set(types::kVariantUint64, {5, 30});
  set(types::kVariantDouble, {kTypeDouble});
  set(types::kVariantDateTime, {kTypeDateTime});
  set(types::kVariantString, {kTypeString, 65});
  set(types::kVariantWideString, {kTypeWideString});
  set(types::kVariantByteRange, {kTypeByteRange});
  return tags;
}();

// kVariantEmpty when there is none.
constexpr std::uint32_t VariantTagOf(std::uint32_t type) {
  if (type > kLastVariantType) return types::kVariantEmpty;
  return type == 42 ? types::kVariantByteVector : std::uint32_t{kVariantTags[type]};
}

// A basic value with nothing between it and its field.
constexpr bool IsPlain(const FieldEntry& field) { return field.flags == 0 && !field.codec; }

struct FieldLayer {
  // A value that is no field of the record.
  explicit FieldLayer(const char* name) : name(name) {}

  explicit FieldLayer(const FieldEntry& entry)
      : name(entry.name),
        type(entry.type),
        flags(entry.flags),
        size(entry.size),
        elements(entry.elements()),
        codec(entry.codec),
        entry(&entry) {
    if (entry.extension()) Extend(*entry.extension());
  }

  bool Has(std::uint32_t any_of) const { return (flags & any_of) != 0; }
  ValueKind kind() const { return static_cast<ValueKind>((flags & kFieldKindMask) >> 16); }

  // Anything that stands between the field and its value.
  bool HasLayers() const {
    return HasElements() || Has(kFieldWholeByPointer | kFieldIsEnabledValue | kFieldIsOptional |
                                kFieldByPointer | kFieldIsSpecificData);
  }
  // Bytes are stored as one value, not as elements. With both flags, they are a vector of arrays.
  bool HasElements() const {
    return Has(kFieldIsVector | kFieldIsArray) && !IsByteVector() && !IsByteArray();
  }
  bool IsArray() const { return Has(kFieldIsArray) && !Has(kFieldIsVector); }
  bool IsByteVector() const {
    return Has(kFieldIsVector) && !Has(kFieldIsArray) && type == kTypeInt8;
  }
  bool IsByteArray() const { return IsArray() && type == kTypeInt8; }

  // The tag of the variant through which a basic value is handed to the medium; 0 when the type has
  // no such form.
  std::uint32_t variant_tag() const {
    return IsByteVector() ? types::kVariantByteVector : VariantTagOf(type);
  }

  // The codec, if it is one that uses services and tells how much it read.
  const IExtendedFieldCodec* extended_codec() const {
    if (!codec || !Has(kFieldHasCodec)) return nullptr;
    const auto* const extended = static_cast<const IExtendedFieldCodec*>(codec);
    return extended->GetKind() >= 2 ? extended : nullptr;
  }

  // The transformator that storages are given with the value; null when there is none.
  IValueTransformator* transformator() const { return entry ? entry->transformator : nullptr; }

  // The name under which versions before this one stored the record in a variant, or null.
  const char* former_name() const {
    return type == kTypeVariant && kind() == ValueKind::AnyRecord ? "value" : nullptr;
  }

  // What a transformator made of the value.
  FieldLayer AsTransformed() const {
    FieldLayer layer = *this;
    layer.type = kTypeInt8;
    layer.flags = kFieldIsVector;
    layer.codec = nullptr;
    layer.is_transformed = true;
    return layer;
  }
  FieldLayer As(ValueKind kind) const {
    FieldLayer layer = Without(kFieldKindMask);
    layer.flags |= FlagsOf(kind);
    return layer;
  }
  FieldLayer Without(std::uint32_t removed) const {
    FieldLayer layer = *this;
    layer.flags &= ~removed;
    return layer;
  }
  // A value that is stored beside the field's own and says something about it.
  FieldLayer Companion(const char* text) const {
    FieldLayer layer(name);
    layer.suffix = text;
    layer.type = type;
    return layer;
  }
  // The value in front of the bool that an enabled or optional value ends with.
  FieldLayer EnabledValue() const {
    FieldLayer layer = Without(kFieldIsEnabledValue);
    layer.size = value_size();
    layer.LeaveOutTheCount();
    return layer;
  }
  FieldLayer OptionalValue() const {
    FieldLayer layer = Without(kFieldIsOptional);
    layer.size = value_size();
    if (extension && extension->contained()) layer.Extend(*extension->contained());
    layer.LeaveOutTheCount();
    return layer;
  }
  // An element of the vector or array.
  FieldLayer Element(const char* element_name = "") const {
    FieldLayer layer = Without(type == kTypeInt8 ? kFieldIsVector : kFieldIsVector | kFieldIsArray);
    layer.name = element_name;
    layer.codec = nullptr;
    layer.elements = nullptr;
    elements->ElementSize(&layer.size);
    layer.LeaveOutTheCount();
    if (Failed(elements->ElementDescriptor(&layer.record))) layer.record = nullptr;
    return layer;
  }

  // Of an optional or enabled value, without the flag behind it.
  std::uint32_t value_size() const {
    return extension && extension->value_size != 0 ? extension->value_size : size - 1;
  }

  const char* name;
  const char* suffix = "";  // behind the name
  std::uint32_t type = 0;
  std::uint32_t flags = 0;
  std::uint32_t size = 0;
  bool is_transformed = false;  // the value lives only until the call returns
  const IVectorAccess* elements = nullptr;
  const IFieldCodec* codec = nullptr;
  const FieldExtension* extension = nullptr;
  const StructureDescriptor* record = nullptr;  // of a nested record, when the field knows it
  const FieldEntry* entry = nullptr;

 private:
  void Extend(const FieldExtension& more) {
    extension = &more;
    flags = more.flags;
    if (more.elements()) elements = more.elements();
    if (more.record) record = *more.record;
  }

  // The size of a fixed string is the room for its text. It was that of the whole type, which ends
  // with the count of what is unused.
  void LeaveOutTheCount() {
    if (HasElements() || Has(kFieldIsOptional | kFieldIsEnabledValue)) return;
    if (type == kTypeFixedString) size -= sizeof(char);
    if (type == kTypeFixedWideString) size -= sizeof(char16_t);
  }
};

}  // namespace oxu
