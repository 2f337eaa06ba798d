#include "oxu/serialization/walker/record_reader.h"

#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {
namespace {

void* At(void* place, std::size_t offset) { return static_cast<std::byte*>(place) + offset; }

template <class T>
T& As(void* value) {
  return *static_cast<T*>(value);
}

struct EndRecord {
  const StructureDescriptor* descriptor;
  IAllocator* memory;

  void operator()(void* record) const {
    descriptor->operations->Destroy(record);
    memory->Free(record);
  }
};

// The empty value of a type that a stored variant may have. None for an unknown tag.
bool MakeDefaultVariant(std::uint32_t tag, variant_t& value) {
  if (tag == types::kVariantInterface || tag == types::kVariantByteRange) return false;
  return types::VariantTypes::Visit(tag, [&]<class T>(std::type_identity<T>) { value = T(); });
}

}  // namespace

result_t RecordReader::RestoreObject(anyptr_t& value, IAllocator* memory) {
  const Allocator own = serializer_.allocator();
  if (!memory) memory = own.get();
  RecordPlace place{value.object(), value.descriptor()};
  const result_t result = RestoreObject(place, RecordForm::kInPlace, memory);
  if (Succeeded(result) && !value) value.Attach(place.object, place.descriptor, memory);
  return result;
}

result_t RecordReader::RestoreObject(RecordPlace& record, RecordForm form, IAllocator* memory) {
  if (!serializer_.CanFindMetaInfo()) return eNotInitialized;
  if (record.object && !record.descriptor) return eInvalidArgument;
  serid_t serid = 0;
  variant_t id = variant_t::Reference(serid);
  const result_t found = RestoreValue(FieldLayer("unique_id"), id);
  if (form == RecordForm::kReference && IsAbsent(found) && !options_.skip_unique_id) {
    record.object = nullptr;
    return sOk;
  }
  if (!record.descriptor) {
    if (Failed(found)) return found;
    record.descriptor = serid == 0 ? nullptr : serializer_.GetMetaInfo(serid);
    if (!record.descriptor) return eMetaInfoNotFound;
  } else if (Succeeded(found)) {
    if (serid != record.descriptor->serid) return eNotMatched;
  } else if (!options_.skip_unique_id) {
    return found;
  }
  return RestoreOrMake(record, RecordLevel::kObject, memory);
}

result_t RecordReader::RestoreOrMake(RecordPlace& record, RecordLevel level, IAllocator* memory) {
  if (record.object) return RestoreFields(*record.descriptor, record.object, level);
  const Allocator own = serializer_.allocator();
  if (!memory) memory = own.get();
  result_t result = TakeMemory(record.descriptor->size);
  if (Failed(result)) return result;
  std::unique_ptr<void, EndRecord> made(record.descriptor->operations->Clone(nullptr, memory),
                                        {record.descriptor, memory});
  if (!made) return eOutOfMemory;
  result = RestoreFields(*record.descriptor, made.get(), level);
  if (Succeeded(result)) record.object = made.release();
  return result;
}

result_t RecordReader::RestoreFields(const StructureDescriptor& descriptor, void* record,
                                     RecordLevel) {
  if (depth_ == kMostNestedRecords) return eInsufficientResources;
  ++depth_;
  const std::int32_t outer_index = std::exchange(index_, -1);
  result_t result = sOk;
  for (const FieldEntry* field = descriptor.fields; !field->IsEnd(); ++field) {
    void* const value = At(record, field->offset);
    result = IsPlain(*field) ? RestorePlainValue(field->type, value) : eNotImplemented;
    if (result == eNotImplemented) result = RestoreField(FieldLayer(*field), value);
    if (Succeeded(result) || IsLeftOut(result)) {
      result = sOk;
      continue;
    }
    if (IsEndOfRecord(result)) {
      result = sOk;
    } else {
      OnFieldError(descriptor, *field, result);
    }
    break;
  }
  index_ = outer_index;
  --depth_;
  return result;
}

result_t RecordReader::RestoreField(const FieldLayer& field, void* value) {
  if (field.codec) {
    const result_t result = RestoreCustomField(field, value);
    if (result != eNotImplemented) return result;
  }
  return field.HasLayers() ? RestoreLayer(field, value) : RestoreByKind(field, value);
}

result_t RecordReader::RestoreLayer(const FieldLayer& field, void* value) {
  if (field.Has(kFieldWholeByPointer)) {
    void* const whole = As<void*>(value);
    return whole ? RestoreField(field.Without(kFieldWholeByPointer), whole) : eInvalidArgument;
  }
  if (field.HasElements()) return field.elements ? RestoreVector(field, value) : eInvalidType;
  if (field.Has(kFieldIsEnabledValue)) {
    const result_t result = RestoreField(field.EnabledValue(), value);
    if (Failed(result)) return result;
    variant_t flag = variant_t::Reference(As<bool>(At(value, field.value_size())));
    return RestoreValue(field.Companion("_enabled"), flag);
  }
  if (field.Has(kFieldIsOptional)) return RestoreOptional(field, value);
  if (field.Has(kFieldByPointer)) {
    void* const target = As<void*>(value);
    return target ? RestoreField(field.Without(kFieldByPointer), target) : eInvalidArgument;
  }
  return RestoreSpecificData(field, value);
}

result_t RecordReader::RestoreOptional(const FieldLayer& field, void* value) {
  const RecordOperations* const operations =
      field.extension ? field.extension->value_operations : nullptr;
  if (!operations) return eInvalidType;
  auto& flag = As<std::uint8_t>(At(value, field.value_size()));
  const bool was_there = flag != 0;

  bool is_there = true;
  if (!options_.implicit_optionals) {
    variant_t stored = variant_t::Reference(is_there);
    const result_t result = RestoreValue(field.Companion("_initialized"), stored);
    if (Failed(result)) return result;
  }
  const auto end_value = [&] {
    flag = 0;
    operations->Destroy(value);
  };
  if (!is_there) {
    if (was_there) end_value();
    return sOk;
  }
  if (!was_there) {
    operations->Construct(value, nullptr);
    flag = 1;
  }
  const result_t result = RestoreField(field.OptionalValue(), value);
  if (options_.implicit_optionals && !was_there && IsAbsent(result)) {
    end_value();
    return sOk;
  }
  return result;
}

result_t RecordReader::RestoreSpecificData(const FieldLayer& field, void* value) {
  const FieldLayer plain = field.Without(kFieldIsSpecificData);
  if (!field.IsByteVector()) {
    Trace(serializer_.tracer(), kTraceWarning)
        << "SerializerBase::RestoreBasicValueField: deserialize unsupported specific data type: "
        << field.flags << ", " << field.type;
    return RestoreField(plain, value);
  }
  ISpecificDataTransformator* const transformator = serializer_.data_transformator();
  if (!transformator) {
    Trace(serializer_.tracer(), kTraceWarning) << "SerializerBase::RestoreBasicValueField: "
                                                  "deserialize specific data without transformator";
    return RestoreField(plain, value);
  }
  vector_t<std::uint8_t> stored;
  result_t result = RestoreField(plain, &stored);
  if (Failed(result)) return result;
  vector_t<std::uint8_t> restored;
  result = transformator->Restore(field.entry, stored, &restored);
  if (Failed(result)) return result;
  if (result != sOk && result != sFalse) return eUnexpected;
  As<vector_t<std::uint8_t>>(value).swap(result == sOk ? restored : stored);
  return sOk;
}

result_t RecordReader::RestoreByKind(const FieldLayer& field, void* value) {
  switch (field.kind()) {
    case ValueKind::Record:
    case ValueKind::InlineRecord: {
      const StructureDescriptor* const descriptor =
          field.record ? field.record : serializer_.GetMetaInfo(field.type);
      if (!descriptor) return SkipRecord(field, RecordForm::kInPlace);
      if (field.kind() == ValueKind::InlineRecord) {
        return RestoreFields(*descriptor, value, RecordLevel::kInline);
      }
      RecordPlace record{value, descriptor};
      return RestoreRecord(field, record, RecordForm::kInPlace);
    }
    case ValueKind::RecordReference:
      return RestoreHolder(field, As<RecordHolder>(value));
    case ValueKind::AnyRecord:
      return RestoreAnyRecord(field, As<anyptr_t>(value));
    case ValueKind::Interface:
    case ValueKind::OwnedInterface:
      return RestoreInterface(field, As<IObject*>(value));
    default:
      return RestoreBasicValue(field, value);
  }
}

result_t RecordReader::RestoreHolder(const FieldLayer& field, RecordHolder& holder) {
  RecordPlace record{holder.object, nullptr};
  if (holder.object) {
    record.descriptor = serializer_.GetMetaInfo(holder.serid);
    if (!record.descriptor) return SkipRecord(field, RecordForm::kReference);
  }
  const StructureDescriptor* const held = record.descriptor;
  const result_t result = RestoreRecord(field, record, RecordForm::kReference);
  if (Failed(result) || record.object == holder.object) return result;

  ObjectPtr<IAllocator> memory = ObjectPtr<IAllocator>::Adopt(holder.allocator);
  if (void* const old = std::exchange(holder.object, record.object); old && memory) {
    EndRecord{held, memory.get()}(old);
  }
  holder.serid = record.object ? record.descriptor->serid : 0;
  if (record.object) memory = ObjectPtr<IAllocator>(serializer_.allocator().get());
  holder.allocator = memory.relinquish();
  return result;
}

result_t RecordReader::RestoreAnyRecord(const FieldLayer& field, anyptr_t& holder) {
  if (holder && !holder.descriptor()) return eInvalidArgument;
  RecordPlace record{holder.object(), holder.descriptor()};
  const result_t result = RestoreRecord(field, record, RecordForm::kReference);
  if (Failed(result) || record.object == holder.object()) return result;
  holder = anyptr_t();
  if (record.object) {
    holder.Attach(record.object, record.descriptor, serializer_.allocator().get());
  }
  return result;
}

result_t RecordReader::RestoreInterface(const FieldLayer& field, IObject*& object) {
  IInterfaceTransformator* const transformator = serializer_.interface_transformator();
  if (!transformator) {
    Trace(serializer_.tracer(), kTraceError)
        << "SerializerBase::RestoreValueField: deserialize iface without transformator";
    return eInvalidState;
  }
  vector_t<std::uint8_t> stored;
  variant_t target = variant_t::Reference(stored);
  result_t result = RestoreValue(field.AsTransformed(), target);
  if (Failed(result)) return result;
  ObjectPtr<IObject> restored;
  result = transformator->Restore(field.entry, nullptr, stored, restored.Ref());
  if (result != sOk) return Failed(result) ? result : eUnexpected;
  IObject* const old = std::exchange(object, restored.relinquish());
  if (old && field.kind() == ValueKind::OwnedInterface) old->Release();
  return sOk;
}

result_t RecordReader::RestoreBasicValue(const FieldLayer& field, void* value) {
  switch (field.type) {
    case kTypeNothing:
      return sFalse;
    case kTypeVariant:
      return RestoreVariant(field, As<variant_t>(value));
    case kTypeTextView:
    case kTypeWideTextView:
      return RestoreText(field);
    case kTypeFloat:
      return RestoreFloat(field, As<float>(value));
    case kTypeFixedString:
      return RestoreFixedString(field, static_cast<char*>(value));
    case kTypeFixedWideString:
      return RestoreFixedString(field, static_cast<char16_t*>(value));
    case kTypeAny:
      return RestoreAny(field, As<types::any_t>(value));
  }
  variant_t target;
  if (field.IsByteArray()) {
    const auto* const bytes = static_cast<const std::uint8_t*>(value);
    target = byte_range_t(bytes, bytes + field.size);
  } else if (field.type <= kLastVariantType) {
    target.AssignTyped(value, field.variant_tag() | types::kVariantReference);
  } else {
    return eMethodNotFound;
  }
  return RestoreValue(field, target);
}

result_t RecordReader::RestoreVariant(const FieldLayer& field, variant_t& value) {
  std::uint32_t tag = types::kVariantEmpty;
  variant_t stored_tag = variant_t::Reference(tag);
  result_t result = RestoreValue(field.Companion("_type"), stored_tag);
  if (Failed(result)) return result;
  variant_t restored;
  if (!MakeDefaultVariant(tag, restored)) return eUnexpected;
  if (tag == types::kVariantRecord) {
    result = RestoreAnyRecord(field.As(ValueKind::AnyRecord), *restored.get_if<anyptr_t>());
  } else if (tag != types::kVariantEmpty && tag != types::kVariantNull) {
    result = RestoreValue(field, restored);
  }
  if (Succeeded(result)) value = std::move(restored);
  return result;
}

template <class Char>
result_t RecordReader::RestoreFixedString(const FieldLayer& field, Char* text) {
  const std::size_t capacity = field.size / sizeof(Char);
  basic_string_t<Char> stored;
  variant_t target = variant_t::Reference(stored);
  const result_t result = RestoreValue(field, target);
  if (Failed(result)) return result;
  if (stored.size() > capacity) return eInvalidArgument;
  text = std::copy(stored.begin(), stored.end(), text);
  const std::size_t unused = capacity - stored.size();
  text[0] = 0;
  text[unused] = static_cast<Char>(unused);
  return result;
}

result_t RecordReader::RestoreAny(const FieldLayer& field, types::any_t& value) {
  std::uint64_t stored_type = 0;
  variant_t target = variant_t::Reference(stored_type);
  result_t result = RestoreValue(field.Companion("_type"), target);
  if (Failed(result)) return result;
  const auto type = static_cast<std::uint32_t>(stored_type);
  types::any_t restored;
  if (stored_type >> 32 & 1) {
    const StructureDescriptor* const descriptor = serializer_.GetMetaInfo(type);
    if (!descriptor) return SkipRecord(field, RecordForm::kInPlace);
    static constexpr std::uint8_t kProgram[] = {static_cast<std::uint8_t>(types::Opcode::kRecord)};
    const types::MetaTypeNode node(descriptor, descriptor->size, 0, {kProgram, kProgram + 1});
    result = TakeMemory(node.size());
    if (Failed(result)) return result;
    if (!restored.Emplace(type, node)) return eOutOfMemory;
    RecordPlace record{restored.data(), descriptor};
    result = RestoreRecord(field, record, RecordForm::kInPlace);
  } else if (type != 0) {
    const types::MetaTypeNode* const node = types::FindPrimitiveNode(type);
    if (!node) return SkipAnyValue(field);
    result = TakeMemory(node->size());
    if (Failed(result)) return result;
    if (!restored.Emplace(type, *node)) return eOutOfMemory;
    result = RestoreAnyValue(field, restored);
  }
  if (Succeeded(result)) value = std::move(restored);
  return result;
}

result_t RecordReader::RestoreText(const FieldLayer&) { return eMethodNotFound; }

result_t RecordReader::RestoreFloat(const FieldLayer& field, float& value) {
  double stored = 0;
  variant_t target = variant_t::Reference(stored);
  const result_t result = RestoreValue(field, target);
  if (Succeeded(result)) value = static_cast<float>(stored);
  return result;
}

result_t RecordReader::RestoreAnyValue(const FieldLayer&, types::any_t&) { return eMethodNotFound; }

result_t RecordReader::SkipRecord(const FieldLayer&, RecordForm) { return eMetaInfoNotFound; }
result_t RecordReader::SkipAnyValue(const FieldLayer&) { return eMetaInfoNotFound; }
bool RecordReader::IsEndOfRecord(result_t) const { return false; }

result_t RecordReader::RestoreElement(const FieldLayer& element, void* value) {
  if (!element.Has(kFieldByPointer) || element.kind() != ValueKind::Record) {
    return RestoreField(element, value);
  }
  auto& target = As<void*>(value);
  const StructureDescriptor* const descriptor =
      element.record ? element.record : serializer_.GetMetaInfo(element.type);
  if (!descriptor) return SkipRecord(element, RecordForm::kReference);
  RecordPlace record{target, descriptor};
  const result_t result = RestoreRecord(element, record, RecordForm::kReference);
  if (Succeeded(result)) target = record.object;
  return result;
}

RecordReader::Elements::Elements(RecordReader& reader, const FieldLayer& field, void* vector,
                                 std::uint32_t count)
    : reader_(reader), field_(field), vector_(vector), count_(count) {}

// An array takes no other count than its own; a vector that is long enough is cut right away.
result_t RecordReader::Elements::Begin() {
  const result_t result = field_.elements->Size(vector_, &size_);
  if (Failed(result)) return result;
  if (size_ < count_ && !field_.IsArray()) return sOk;
  size_ = count_;
  return field_.elements->Resize(vector_, count_);
}

result_t RecordReader::Elements::Next(void** element) {
  const result_t result = kept_ == size_ ? Grow() : sOk;
  return Failed(result) ? result : field_.elements->At(vector_, kept_, element);
}

result_t RecordReader::Elements::Grow() {
  constexpr std::uint32_t kFirstStep = 65536;  // bytes
  std::uint32_t element_size = 1;
  field_.elements->ElementSize(&element_size);
  const std::uint64_t step = std::max({size_, kFirstStep / std::max(element_size, 1u), 1u});
  const auto grown = static_cast<std::uint32_t>(std::min<std::uint64_t>(count_, size_ + step));
  // The new block is twice as large as the old one, if not larger. Both live until the elements
  // have moved.
  const std::uint64_t memory =
      std::max<std::uint64_t>(grown, std::uint64_t{2} * size_) * element_size;
  result_t result = reader_.TakeMemory(memory);
  if (Succeeded(result)) result = field_.elements->Resize(vector_, grown);
  if (Failed(result)) return result;
  reader_.memory_left_ += std::exchange(memory_, memory);
  size_ = grown;
  return sOk;
}

void RecordReader::Elements::End() {
  if (kept_ != size_ && !field_.IsArray()) field_.elements->Resize(vector_, kept_);
}

}  // namespace oxu
