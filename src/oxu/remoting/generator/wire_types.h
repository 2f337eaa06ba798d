// How the serializer is told of a value that an argument points at.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/record.h>

#include "oxu/remoting/calls/method_arguments.h"

namespace oxu::remoting {

constexpr FieldEntry ThroughPointer(FieldEntry field) {
  const bool is_container = field.flags & (kFieldIsVector | kFieldIsArray);
  field.flags |= is_container ? kFieldWholeByPointer : kFieldByPointer;
  return field;
}

template <class T>
struct WireType {
  static constexpr FieldEntry kEntry = ThroughPointer(record::Field<T>::kEntry);
};

template <class T>
struct WireType<optional_t<T>> {
  using Field = record::Field<optional_t<T>>;
  static constexpr FieldExtension kExtension = [] {
    FieldExtension extension = Field::kExtension;
    extension.flags |= kFieldWholeByPointer;
    return extension;
  }();
  static constexpr FieldEntry kEntry{.type = Field::kEntry.type,
                                     .flags = kFieldOnlyExtended,
                                     .size = Field::kEntry.size,
                                     .detail = {.extension = &kExtension}};
};

// The holder names the record's type, so no registry needs to know it.
template <>
struct WireType<anyptr_t> {
  static constexpr FieldEntry kEntry = ThroughPointer(
      {.type = kFirstRecordType, .flags = FlagsOf(ValueKind::AnyRecord), .size = sizeof(anyptr_t)});
};

template <>
struct WireType<byte_range_t> {
  static constexpr FieldEntry kEntry =
      ThroughPointer({.type = kTypeByteRange, .flags = 0, .size = sizeof(byte_range_t)});
};

// The elements of a range, which can only shrink.
template <class T>
class RangeAccess final : public IVectorAccess {
 public:
  using Range = range_t<const T*>;

  result_t Resize(void* range, std::uint32_t count) const override {
    if (!range) return eInvalidArgument;
    Range& elements = *static_cast<Range*>(range);
    if (count > elements.size()) return eUnexpected;
    elements = elements.first(count);
    return sOk;
  }
  result_t Size(const void* range, std::uint32_t* count) const override {
    if (!range || !count) return eInvalidArgument;
    const std::size_t size = static_cast<const Range*>(range)->size();
    *count = static_cast<std::uint32_t>(size);
    return *count == size ? sOk : eInvalidSize;
  }
  result_t At(void* range, std::uint32_t index, void** element) const override {
    if (!range || !element || index >= static_cast<Range*>(range)->size()) return eInvalidArgument;
    *element = const_cast<T*>(static_cast<Range*>(range)->data() + index);
    return sOk;
  }
  result_t ElementDescriptor(const StructureDescriptor** descriptor) const override {
    return record::Field<vector_t<T>>::kAccess.ElementDescriptor(descriptor);
  }
  result_t ElementSize(std::uint32_t* size) const override {
    return record::Field<vector_t<T>>::kAccess.ElementSize(size);
  }
};

// Sent like a vector, which is what the other side reads it into.
template <class T>
struct WireType<range_t<const T*>> {
  static constexpr RangeAccess<T> kAccess{};
  static constexpr FieldEntry kEntry = ThroughPointer(
      record::DescribeElements<T, kFieldIsVector>(sizeof(range_t<const T*>), &kAccess));
};

template <class T>
WireValue WireValueOf(const T& value) {
  return {&WireType<T>::kEntry, &value};
}

// The same for any T. A record needs a holder, and is sent with its type.
template <class T>
class Carrier {
 public:
  WireValue Carry(const T& value) { return WireValueOf(value); }
  result_t CheckReceived() const { return sOk; }
};

template <record::Record T>
class Carrier<T> {
 public:
  WireValue Carry(const T& value) {
    holder_.Attach(const_cast<T*>(&value), DescriptorOf<T>, nullptr);
    return WireValueOf(holder_);
  }
  // The peer may have sent "no record".
  result_t CheckReceived() const { return holder_ ? sOk : eInvalidArgument; }

 private:
  anyptr_t holder_;
};

}  // namespace oxu::remoting
