// One value of any of the framework's basic types, or a reference to one that lives elsewhere.
//
//   variant_t value = std::uint32_t{80};
//   if (const auto* port = value.get_if<std::uint32_t>()) Connect(*port);
//
//   storage->GetValue("port", variant_t::Reference(record.port));  // read right into the record
//
// It converts nothing: a value is read as the type that it was stored as.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>
#include <variant>

#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/coded_types.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {
namespace types {

// Stored by serializers, so the numbers are fixed.
enum VariantTag : std::uint32_t {
  kVariantEmpty = 0,
  kVariantNull = 1,
  kVariantBool = 2,
  kVariantInt8 = 3,
  kVariantInt16 = 4,
  kVariantInt32 = 5,
  kVariantInt64 = 6,
  kVariantUint8 = 7,
  kVariantUint16 = 8,
  kVariantUint32 = 9,
  kVariantUint64 = 10,
  kVariantDouble = 11,
  kVariantDateTime = 12,
  kVariantInterface = 13,
  kVariantString = 14,
  kVariantWideString = 15,
  kVariantByteRange = 16,
  kVariantRecord = 17,
  kVariantByteVector = 0x1007,
  kVariantReference = 0x4000,  // with one of the above: a pointer to a value of that type
};

// What a variant can hold. The bytes of a range belong to someone else; one that a reader is to
// fill must have been made of bytes that can be written.
// clang-format off
using VariantTypes = CodedTypes<
    CodedType<kVariantEmpty, std::monostate>,
    CodedType<kVariantNull, std::nullptr_t>,
    CodedType<kVariantBool, bool>,
    CodedType<kVariantInt8, std::int8_t>,
    CodedType<kVariantInt16, std::int16_t>,
    CodedType<kVariantInt32, std::int32_t>,
    CodedType<kVariantInt64, std::int64_t>,
    CodedType<kVariantUint8, std::uint8_t>,
    CodedType<kVariantUint16, std::uint16_t>,
    CodedType<kVariantUint32, std::uint32_t>,
    CodedType<kVariantUint64, std::uint64_t>,
    CodedType<kVariantDouble, double>,
    CodedType<kVariantDateTime, datetime_t>,
    CodedType<kVariantInterface, ObjectPtr<IObject>>,
    CodedType<kVariantString, string_t>,
    CodedType<kVariantWideString, wstring_t>,
    CodedType<kVariantByteRange, byte_range_t>,
    CodedType<kVariantRecord, anyptr_t>,
    CodedType<kVariantByteVector, vector_t<std::uint8_t>>>;
// clang-format on

template <class T>
concept InVariant = VariantTypes::kHas<std::remove_cvref_t<T>>;

class variant_t {
 public:
  variant_t() = default;
  template <InVariant T>
  variant_t(T&& value) {
    using Value = std::remove_cvref_t<T>;
    Build<Value>(VariantTypes::kCodeOf<Value>, std::forward<T>(value));
  }
  variant_t(const variant_t& other) {
    VisitRoom(other.tag_,
              [&]<class T>(std::type_identity<T>) { Build<T>(other.tag_, other.Room<T>()); });
  }
  // The source is left empty.
  variant_t(variant_t&& other) noexcept {
    VisitRoom(other.tag_, [&]<class T>(std::type_identity<T>) {
      Build<T>(other.tag_, std::move(other.Room<T>()));
    });
    other.Reset();
  }
  ~variant_t() { Reset(); }

  // Refers to a value, which must outlive the variant.
  template <InVariant T>
  static variant_t Reference(const T& value) {
    variant_t reference;
    reference.AssignTyped(&value, VariantTypes::kCodeOf<T> | kVariantReference);
    return reference;
  }

  // A value of the type that is already held is assigned in place. When another one raises
  // std::bad_alloc, the variant is left empty.
  template <InVariant T>
  variant_t& operator=(T&& value) {
    using Value = std::remove_cvref_t<T>;
    Assign<Value>(VariantTypes::kCodeOf<Value>, std::forward<T>(value));
    return *this;
  }
  variant_t& operator=(const variant_t& other) {
    VisitRoom(other.tag_,
              [&]<class T>(std::type_identity<T>) { Assign<T>(other.tag_, other.Room<T>()); });
    return *this;
  }
  variant_t& operator=(variant_t&& other) noexcept {
    variant_t taken(std::move(other));  // the other may be a part of what is held here
    VisitRoom(taken.tag_, [&]<class T>(std::type_identity<T>) {
      Assign<T>(taken.tag_, std::move(taken.Room<T>()));
    });
    return *this;
  }

  // Takes the value that stands at `place`, or refers to it when the tag says so. An unknown tag
  // changes nothing.
  void AssignTyped(const void* place, std::uint32_t tag) {
    VisitRoom(tag, [&]<class T>(std::type_identity<T>) {
      if constexpr (std::is_same_v<T, const void*>) {
        Assign<T>(tag, place);
      } else if constexpr (std::is_empty_v<T> || std::is_null_pointer_v<T>) {
        Assign<T>(tag, T());
      } else {
        Assign<T>(tag, *static_cast<const T*>(place));
      }
    });
  }

  void Reset() noexcept {
    VisitRoom(tag_, [&]<class T>(std::type_identity<T>) { std::destroy_at(&Room<T>()); });
    tag_ = kVariantEmpty;
  }

  std::uint32_t tag() const { return tag_; }
  bool IsReference() const { return (tag_ & kVariantReference) != 0; }

  // The next ones are about the value itself, be it here or elsewhere.
  std::uint32_t value_tag() const { return tag_ & ~std::uint32_t{kVariantReference}; }
  const void* data() const { return IsReference() ? Room<const void*>() : room_; }
  void* data() { return const_cast<void*>(std::as_const(*this).data()); }

  // Null when the value is of another type.
  template <InVariant T>
  T* get_if() {
    return value_tag() == VariantTypes::kCodeOf<T> ? static_cast<T*>(data()) : nullptr;
  }
  template <InVariant T>
  const T* get_if() const {
    return value_tag() == VariantTypes::kCodeOf<T> ? static_cast<const T*>(data()) : nullptr;
  }

  // Calls visit with the value as its own type.
  template <class Visitor>
  void Visit(Visitor&& visit) const {
    VariantTypes::Visit(value_tag(), [&]<class T>(std::type_identity<T>) {
      visit(*static_cast<const T*>(data()));
    });
  }
  // The same with a value that can be written to.
  template <class Visitor>
  void Visit(Visitor&& visit) {
    VariantTypes::Visit(value_tag(),
                        [&]<class T>(std::type_identity<T>) { visit(*static_cast<T*>(data())); });
  }

 private:
  // Calls visit(std::type_identity<T>) for what lies in the room of a variant with that tag: the
  // value, or a pointer to it.
  template <class Visitor>
  static void VisitRoom(std::uint32_t tag, Visitor visit) {
    if (tag & kVariantReference) {
      VariantTypes::Visit(tag & ~std::uint32_t{kVariantReference},
                          [&](auto) { visit(std::type_identity<const void*>()); });
    } else {
      VariantTypes::Visit(tag, visit);
    }
  }

  template <class T>
  T& Room() {
    return *std::launder(reinterpret_cast<T*>(room_));
  }
  template <class T>
  const T& Room() const {
    return *std::launder(reinterpret_cast<const T*>(room_));
  }

  template <class T, class Value>
  void Build(std::uint32_t tag, Value&& value) {
    ::new (room_) T(std::forward<Value>(value));
    tag_ = tag;
  }

  template <class T, class Value>
  void Assign(std::uint32_t tag, Value&& value) {
    if (tag_ == tag) {
      Room<T>() = std::forward<Value>(value);
      return;
    }
    try {
      T built(std::forward<Value>(value));  // the value may be a part of what is held
      Reset();
      Build<T>(tag, std::move(built));
    } catch (...) {
      Reset();
      throw;
    }
  }

  std::uint32_t tag_ = kVariantEmpty;
  alignas(std::uint64_t) std::byte room_[VariantTypes::LargestSize()];
};

}  // namespace types

using types::variant_t;

}  // namespace oxu
