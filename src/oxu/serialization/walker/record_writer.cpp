#include "oxu/serialization/walker/record_writer.h"

#include <type_traits>
#include <utility>

#include <oxu/runtime/value/type_program.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {
namespace {

// Memory filled with zeros is a vector without elements.
alignas(vector_t<std::uint8_t>) constexpr std::byte
    kNoElements[sizeof(vector_t<std::uint8_t>)] = {};

const void* At(const void* place, std::size_t offset) {
  return static_cast<const std::byte*>(place) + offset;
}

template <class T>
const T& As(const void* value) {
  return *static_cast<const T*>(value);
}

bool IsSet(const void* flag) { return As<std::uint8_t>(flag) != 0; }

}  // namespace

result_t RecordWriter::StoreObject(const void* record, const StructureDescriptor& descriptor) {
  if (!serializer_.CanFindMetaInfo()) return eNotInitialized;
  if (!options_.skip_unique_id) {
    const result_t result =
        StoreValue(FieldLayer("unique_id"), variant_t::Reference(descriptor.serid));
    if (Failed(result)) return result;
  }
  return StoreFields(descriptor, record, RecordLevel::kObject);
}

result_t RecordWriter::StoreFields(const StructureDescriptor& descriptor, const void* record,
                                   RecordLevel) {
  return ForEachField(descriptor, record, [this](const FieldEntry& field, const void* value) {
    return StoreField(FieldLayer(field), value);
  });
}

result_t RecordWriter::StoreField(const FieldLayer& field, const void* value) {
  if (field.codec) {
    const result_t result = StoreCustomField(field, value);
    if (result != eNotImplemented) return result;
  }
  return field.HasLayers() ? StoreLayer(field, value) : StoreByKind(field, value);
}

// Takes off the outermost layer. Their order is a part of what is stored.
result_t RecordWriter::StoreLayer(const FieldLayer& field, const void* value) {
  if (field.Has(kFieldWholeByPointer)) {
    const void* whole = As<const void*>(value);
    if (!whole && field.Has(kFieldIsVector)) whole = kNoElements;
    return whole ? StoreField(field.Without(kFieldWholeByPointer), whole) : eInvalidArgument;
  }
  if (field.HasElements()) return field.elements ? StoreVector(field, value) : eInvalidType;
  if (field.Has(kFieldIsEnabledValue)) {
    const result_t result = StoreField(field.EnabledValue(), value);
    if (Failed(result)) return result;
    const bool is_enabled = IsSet(At(value, field.value_size()));
    return StoreValue(field.Companion("_enabled"), variant_t::Reference(is_enabled));
  }
  if (field.Has(kFieldIsOptional)) return StoreOptional(field, value);
  if (field.Has(kFieldByPointer)) {
    const void* const target = As<const void*>(value);
    return target ? StoreField(field.Without(kFieldByPointer), target) : eInvalidArgument;
  }
  return StoreSpecificData(field, value);
}

result_t RecordWriter::StoreOptional(const FieldLayer& field, const void* value) {
  const bool is_there = IsSet(At(value, field.value_size()));
  if (!options_.implicit_optionals) {
    const result_t result =
        StoreValue(field.Companion("_initialized"), variant_t::Reference(is_there));
    if (Failed(result)) return result;
  }
  return is_there ? StoreField(field.OptionalValue(), value) : sOk;
}

result_t RecordWriter::StoreSpecificData(const FieldLayer& field, const void* value) {
  const FieldLayer plain = field.Without(kFieldIsSpecificData);
  byte_range_t bytes;
  if (field.IsByteVector()) {
    bytes = As<vector_t<std::uint8_t>>(value);
  } else if (field.type == kTypeByteRange) {
    bytes = As<byte_range_t>(value);
  } else {
    Trace(serializer_.tracer(), kTraceWarning)
        << "SerializerBase::StoreOneFieldImpl: serialize unsupported specific data type: "
        << field.flags << ", " << field.type;
    return StoreField(plain, value);
  }
  ISpecificDataTransformator* const transformator = serializer_.data_transformator();
  if (!transformator) {
    Trace(serializer_.tracer(), kTraceWarning)
        << "SerializerBase::StoreOneFieldImpl: serialize specific data without transformator";
    return StoreField(plain, value);
  }
  vector_t<std::uint8_t> stored;
  const result_t result = transformator->Store(field.entry, bytes, &stored);
  if (result == sFalse) return StoreField(plain, value);
  return result == sOk ? StoreTransformed(field, stored) : Failed(result) ? result : eUnexpected;
}

result_t RecordWriter::StoreTransformed(const FieldLayer& field,
                                        const vector_t<std::uint8_t>& bytes) {
  return StoreValue(field.AsTransformed(), variant_t::Reference(bytes));
}

result_t RecordWriter::StoreByKind(const FieldLayer& field, const void* value) {
  switch (field.kind()) {
    case ValueKind::Record:
    case ValueKind::InlineRecord: {
      const StructureDescriptor* const descriptor = GetDescriptor(field);
      if (!descriptor) return eMetaInfoNotFound;
      if (field.kind() == ValueKind::InlineRecord) {
        return StoreFields(*descriptor, value, RecordLevel::kInline);
      }
      return StoreRecord(field, value, descriptor, RecordForm::kInPlace);
    }
    case ValueKind::RecordReference: {
      const auto& holder = As<RecordHolder>(value);
      const StructureDescriptor* descriptor = nullptr;
      if (holder.object && !(descriptor = serializer_.GetMetaInfo(holder.serid))) {
        return eMetaInfoNotFound;
      }
      return StoreRecord(field, holder.object, descriptor, RecordForm::kReference);
    }
    case ValueKind::AnyRecord: {
      const auto& holder = As<anyptr_t>(value);
      if (!holder) return StoreRecord(field, nullptr, nullptr, RecordForm::kReference);
      if (!holder.descriptor()) return eInvalidArgument;
      return StoreRecord(field, holder.object(), holder.descriptor(), RecordForm::kReference);
    }
    case ValueKind::Interface:
    case ValueKind::OwnedInterface:
      return StoreInterface(field, As<IObject*>(value));
    default:
      return StoreBasicValue(field, value);
  }
}

result_t RecordWriter::StoreInterface(const FieldLayer& field, IObject* object) {
  IInterfaceTransformator* const transformator = serializer_.interface_transformator();
  if (!transformator) {
    Trace(serializer_.tracer(), kTraceError)
        << "SerializerBase::StoreValueField: serialize iface without transformator";
    return eInvalidState;
  }
  vector_t<std::uint8_t> stored;
  const result_t result = transformator->Store(field.entry, nullptr, object, &stored);
  return result == sOk ? StoreTransformed(field, stored) : Failed(result) ? result : eUnexpected;
}

result_t RecordWriter::StoreBasicValue(const FieldLayer& field, const void* value) {
  switch (field.type) {
    case kTypeNothing:
      return sFalse;
    case kTypeBool: {
      const bool is_set = IsSet(value);
      return StoreValue(field, variant_t::Reference(is_set));
    }
    case kTypeVariant:
      return StoreVariant(field, As<variant_t>(value));
    case kTypeTextView:
      return StoreText(field, As<string_view_t>(value));
    case kTypeWideTextView:
      return StoreText(field, As<wstring_view_t>(value));
    case kTypeFloat:
      return StoreFloat(field, As<float>(value));
    case kTypeFixedString:
      return StoreFixedString(field, static_cast<const char*>(value));
    case kTypeFixedWideString:
      return StoreFixedString(field, static_cast<const char16_t*>(value));
    case kTypeAny:
      return StoreAny(field, As<types::any_t>(value));
  }
  if (field.IsByteArray()) {
    const auto* const bytes = static_cast<const std::uint8_t*>(value);
    return StoreValue(field, byte_range_t(bytes, bytes + field.size));
  }
  if (field.type > kLastVariantType) return eMethodNotFound;
  const std::uint32_t tag = field.variant_tag();
  if (tag == 0) return eInvalidType;
  variant_t reference;
  reference.AssignTyped(value, tag | types::kVariantReference);
  return StoreValue(field, reference);
}

result_t RecordWriter::StoreVariant(const FieldLayer& field, const variant_t& value) {
  const std::uint32_t tag = value.value_tag();
  if (tag == types::kVariantInterface || tag == types::kVariantByteRange) return eNotSupported;
  const result_t result = StoreValue(field.Companion("_type"), variant_t::Reference(tag));
  if (Failed(result) || tag == types::kVariantEmpty || tag == types::kVariantNull) return result;
  if (tag != types::kVariantRecord) return StoreValue(field, value);
  return StoreByKind(field.As(ValueKind::AnyRecord), value.data());
}

// The unit behind the room for the text counts how much of that is left.
template <class Char>
result_t RecordWriter::StoreFixedString(const FieldLayer& field, const Char* text) {
  const std::size_t capacity = field.size / sizeof(Char);
  const std::size_t unused = static_cast<std::make_unsigned_t<Char>>(text[capacity]);
  if (unused > capacity) return eInvalidArgument;
  const basic_string_view_t<Char> view(text, capacity - unused);
  const result_t result = StoreText(field, view);
  if (result != eMethodNotFound) return result;
  const basic_string_t<Char> copy(view);
  return StoreValue(field, variant_t::Reference(copy));
}

result_t RecordWriter::StoreAny(const FieldLayer& field, const types::any_t& value) {
  const types::TypeShape shape(value.node());
  const bool is_record = value.type_code() >= kFirstRecordType &&
                         shape.opcode == types::Opcode::kRecord && !value.empty();
  const std::uint64_t type = value.type_code() | std::uint64_t{is_record} << 32;
  const result_t result = StoreValue(field.Companion("_type"), variant_t::Reference(type));
  if (Failed(result)) return result;
  if (!is_record) return StoreAnyValue(field, value);
  return StoreRecord(field, value.data(), &shape.descriptor(), RecordForm::kInPlace);
}

result_t RecordWriter::StoreText(const FieldLayer&, string_view_t) { return eMethodNotFound; }
result_t RecordWriter::StoreText(const FieldLayer&, wstring_view_t) { return eMethodNotFound; }

result_t RecordWriter::StoreFloat(const FieldLayer& field, float value) {
  return StoreValue(field, static_cast<double>(value));
}

result_t RecordWriter::StoreAnyValue(const FieldLayer&, const types::any_t&) {
  return eMethodNotFound;
}

result_t RecordWriter::StoreElement(const FieldLayer& element, const void* value) {
  if (!element.Has(kFieldByPointer) || element.kind() != ValueKind::Record) {
    return StoreField(element, value);
  }
  const void* const record = As<const void*>(value);
  const StructureDescriptor* const descriptor = record ? GetDescriptor(element) : nullptr;
  if (record && !descriptor) return eMetaInfoNotFound;
  return StoreRecord(element, record, descriptor, RecordForm::kReference);
}

}  // namespace oxu
