// Declaring a record that is stored, sent or handed across interfaces: its type, and behind it,
// once, its serid and its fields.
//
//   struct ThreadManagerSettings {
//     std::uint32_t maximumThreads = 0;
//     duration_t idleTimeout = 0;
//   };
//   OXU_RECORD(ThreadManagerSettings, 0xB169848C, maximumThreads, idleTimeout);
//
// From then on DescriptorOf<ThreadManagerSettings> points to the record's descriptor. Stored data
// and peers know the fields by their names and by their order in this list, so both stay as they
// are. How a field is stored follows from its type:
//
//   numbers, bool, enumerations, datetime_t, texts, variant_t, any_t    a single value
//   guid_t, arrays and vectors of bytes                                 a single value
//   a record                                                            a record in the record
//   vector_t<T>, T[n]                                                   a list, but not of vectors
//   optional_t<T>                                                       the same, or nothing
//   any_record_t<T>              an owned record of type T or of one that derives from T, or none
//   specific_data_t              bytes that the serializer's caller may encrypt
//
// A field of another type does not compile, nor does a name that trees (XML, JSON, the registry)
// keep something else under: "unique_id", "x_type" beside a variant_t or any_t x, "x_initialized"
// beside an optional x. If the record derives from another, the fields of that one come first.
//
// A base without fields must stay so: stored bytes have no place for its first one. Trees can't
// tell an absent optional_t<optional_t<T>> from one that holds an absent one.
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/descriptor.h>
#include <oxu/runtime/value/guid.h>
#include <oxu/runtime/value/optional.h>
#include <oxu/runtime/value/variant.h>
#include <oxu/runtime/value/vector.h>

// Stands in the namespace of the type. The list of fields may be empty.
#define OXU_RECORD(Type, id, ...)                                                  \
  OXU_PRAGMA_(GCC diagnostic push)                                                 \
  OXU_PRAGMA_(GCC diagnostic ignored "-Winvalid-offsetof")                         \
  constexpr auto DescribeRecord(const Type* self, ::oxu::record::Tag,              \
                                OXU_NEAREST_RECORD_(Type)* base = nullptr) {       \
    using Self [[maybe_unused]] = Type;                                            \
    return ::oxu::record::Declare(self, base, id, #Type OXU_FIELDS_(__VA_ARGS__)); \
  }                                                                                \
  OXU_PRAGMA_(GCC diagnostic pop)                                                  \
  static_assert(true)

// The same for a type that `Codec<Type>`, an IExtendedFieldCodec, stores as a whole.
#define OXU_VALUE(Type, id, Codec)                                 \
  constexpr auto DescribeRecord(const Type*, ::oxu::record::Tag) { \
    return ::oxu::record::DeclareValue<Type, Codec>(id, #Type);    \
  }                                                                \
  static_assert(true)

namespace oxu {

// Bytes that a serializer gives to its caller's data transformator, to be encrypted for instance.
struct specific_data_t : vector_t<std::uint8_t> {
  using vector_t::vector_t;
  specific_data_t(vector_t bytes) noexcept : vector_t(std::move(bytes)) {}
};

// An owned record, meant to be a T or one that derives from T. What was restored or comes from a
// caller may be any other.
template <class T>
struct any_record_t : anyptr_t {
  any_record_t() = default;
  template <std::same_as<anyptr_t> Any>
  any_record_t(Any record) noexcept : anyptr_t(std::move(record)) {}
  template <std::derived_from<T> Record>
  any_record_t(Record record, const Allocator& memory = {}) : anyptr_t(std::move(record), memory) {}
};

// The machinery.

namespace record {

// Leads the search for DescribeRecord to this namespace, from wherever the record lives.
struct Tag {};

// What DescribeRecord answers. The table of fields ends with an empty entry.
template <class T, std::size_t FieldCount, class BaseDeclaration>
struct Declaration {
  using Self = T;
  using Base = BaseDeclaration;
  static constexpr std::size_t kFieldCount = FieldCount;

  serid_t serid;
  const char* name;
  FieldEntry fields[FieldCount + 1];
};

// Found for a type that neither is a record nor derives from one.
struct NoDeclaration {
  using Self = void;
  using Base = void;
  static constexpr std::size_t kFieldCount = 0;
};
NoDeclaration DescribeRecord(const void*, Tag);

template <class T>
inline constexpr auto kDeclaration = DescribeRecord(static_cast<const T*>(nullptr), Tag());

// True of the types that were declared as records, not of those that merely derive from one.
template <class T>
concept Record =
    std::same_as<typename decltype(DescribeRecord(static_cast<const T*>(nullptr), Tag()))::Self, T>;

template <class T>
class Operations final : public RecordOperations {
 public:
  void Construct(void* place, const void* source) const override {
    if (source) {
      std::construct_at(static_cast<T*>(place), *static_cast<const T*>(source));
    } else {
      std::construct_at(static_cast<T*>(place));
    }
  }
  void* Clone(const void* source, IAllocator* allocator) const override {
    void* const place = allocator->Alloc(sizeof(T));
    if (!place) return nullptr;
    try {
      Construct(place, source);
    } catch (...) {
      allocator->Free(place);
      throw;
    }
    return place;
  }
  void Destroy(void* value) const override { std::destroy_at(static_cast<T*>(value)); }
  void CopyAssign(const void* source, void* target) const override {
    *static_cast<T*>(target) = *static_cast<const T*>(source);
  }
  void MoveAssign(void* source, void* target) const override {
    *static_cast<T*>(target) = std::move(*static_cast<T*>(source));
  }
};
template <class T>
inline constexpr Operations<T> kOperations;

template <Record T>
inline constexpr StructureDescriptor kDescriptor = {kDeclaration<T>.serid, kDeclaration<T>.name,
                                                    sizeof(T), kDeclaration<T>.fields,
                                                    &kOperations<T>};

}  // namespace record

template <class T>
inline constexpr DescriptorCell DescriptorOf = &record::kDescriptor<T>;

template <record::Record T>
struct RecordType<T> {
  static constexpr const StructureDescriptor* kDescriptor = &record::kDescriptor<T>;
};

namespace record {

// The access to an array of fixed length, whose size can only be set to what it is.
template <class T, std::size_t Length>
class ArrayAccess final : public IVectorAccess {
 public:
  constexpr explicit ArrayAccess(const DescriptorCell* descriptor) : descriptor_(descriptor) {}

  result_t Resize(void* array, std::uint32_t count) const override {
    if (!array) return eInvalidArgument;
    return count == Length ? sOk : eUnexpected;
  }
  result_t Size(const void* array, std::uint32_t* count) const override {
    if (!array || !count) return eInvalidArgument;
    *count = Length;
    return sOk;
  }
  result_t At(void* array, std::uint32_t index, void** element) const override {
    if (!array || !element || index >= Length) return eInvalidArgument;
    *element = static_cast<T*>(array) + index;
    return sOk;
  }
  result_t ElementDescriptor(const StructureDescriptor** descriptor) const override {
    if (!descriptor) return eInvalidArgument;
    if (!descriptor_) return eNotFound;
    *descriptor = *descriptor_;
    return sOk;
  }
  result_t ElementSize(std::uint32_t* size) const override {
    if (!size) return eInvalidArgument;
    *size = sizeof(T);
    return sOk;
  }

 private:
  const DescriptorCell* descriptor_;
};

template <class T>
constexpr const DescriptorCell* CellOf() {
  if constexpr (Record<T>) {
    return &DescriptorOf<T>;
  } else {
    return nullptr;
  }
}

// The type codes of single values.
template <std::uint32_t Code>
using Is = std::integral_constant<std::uint32_t, Code>;

template <class T>
struct TypeCodeOf;
template <std::integral T>
struct TypeCodeOf<T> : Is<sizeof(T) == 1   ? kTypeInt8
                          : sizeof(T) == 2 ? kTypeInt16
                          : sizeof(T) == 4 ? kTypeInt32
                                           : kTypeInt64> {};
template <class T>
requires std::is_enum_v<T>
struct TypeCodeOf<T> : TypeCodeOf<std::underlying_type_t<T>> {
};
template <>
struct TypeCodeOf<char> : Is<kTypeChar> {};
template <>
struct TypeCodeOf<bool> : Is<kTypeBool> {};
template <>
struct TypeCodeOf<float> : Is<kTypeFloat> {};
template <>
struct TypeCodeOf<double> : Is<kTypeDouble> {};
template <>
struct TypeCodeOf<datetime_t> : Is<kTypeDateTime> {};
template <>
struct TypeCodeOf<string_t> : Is<kTypeString> {};
template <>
struct TypeCodeOf<wstring_t> : Is<kTypeWideString> {};
template <>
struct TypeCodeOf<string_view_t> : Is<kTypeTextView> {};
template <>
struct TypeCodeOf<wstring_view_t> : Is<kTypeWideTextView> {};
template <>
struct TypeCodeOf<types::variant_t> : Is<kTypeVariant> {};
template <>
struct TypeCodeOf<types::any_t> : Is<kTypeAny> {};
template <class Char>
struct TypeCodeOf<std::basic_string<Char>> {
  static_assert(sizeof(Char) == 0, "A record's text is a string_t or a wstring_t.");
};

// How a field of type T is described, without its name and offset. Specialise it for another kind
// of field.
template <class T>
struct Field {
  static constexpr FieldEntry kEntry{.type = TypeCodeOf<T>::value, .flags = 0, .size = sizeof(T)};
};

template <std::size_t Capacity, class Char>
struct Field<fixed_string_t<Capacity, Char>> {
  static constexpr FieldEntry kEntry{
      .type = std::is_same_v<Char, char> ? kTypeFixedString : kTypeFixedWideString,
      .flags = 0,
      .size = Capacity * sizeof(Char)};
};

template <class T, std::uint32_t Flags>
struct NestedRecord {
  static constexpr FieldExtension kExtension{
      .flags = kFieldHasExtension | Flags, .value_size = sizeof(T), .record = &DescriptorOf<T>};
  static constexpr FieldEntry kEntry{.type = kDeclaration<T>.serid,
                                     .flags = kExtension.flags,
                                     .size = sizeof(T),
                                     .detail = {.extension = &kExtension}};
};

template <Record T>
struct Field<T> : NestedRecord<T, FlagsOf(ValueKind::Record)> {};

template <class T>
struct Field<any_record_t<T>> {
  static constexpr FieldEntry kEntry{.type = kDeclaration<T>.serid,
                                     .flags = FlagsOf(ValueKind::AnyRecord),
                                     .size = sizeof(any_record_t<T>)};
};

// The type and the kind of the elements are the field's, too.
template <class T, std::uint32_t Flags>
constexpr FieldEntry DescribeElements(std::size_t size, const IVectorAccess* access) {
  constexpr FieldEntry element = Field<T>::kEntry;
  constexpr bool is_byte_array = element.flags == kFieldIsArray && element.type == kTypeInt8;
  static_assert(is_byte_array ? Flags == kFieldIsVector
                              : element.flags != kFieldOnlyExtended &&
                                    !(element.flags &
                                      (kFieldIsVector | kFieldIsArray | kFieldIsSpecificData)),
                "a list holds values and records, not lists and optionals");
  return {.type = element.type,
          .flags = Flags | (element.flags & (kFieldKindMask | kFieldIsArray)),
          .size = static_cast<std::uint32_t>(size),
          .detail = {.elements = access}};
}

template <class T>
struct Field<vector_t<T>> {
  static constexpr VectorAccess<T> kAccess{CellOf<T>()};
  static constexpr FieldEntry kEntry =
      DescribeElements<T, kFieldIsVector>(sizeof(vector_t<T>), &kAccess);
};

template <class T, std::size_t Length>
struct Field<T[Length]> {
  static constexpr ArrayAccess<T, Length> kAccess{CellOf<T>()};
  static constexpr FieldEntry kEntry =
      DescribeElements<T, kFieldIsArray>(sizeof(T[Length]), &kAccess);
};
template <class T, std::size_t Length>
struct Field<std::array<T, Length>> : Field<T[Length]> {};
template <>
struct Field<guid_t> : Field<std::uint8_t[sizeof(guid_t)]> {};

template <>
struct Field<specific_data_t> {
  static constexpr FieldEntry kEntry{
      .type = kTypeInt8,
      .flags = kFieldIsSpecificData | kFieldIsVector | kTypeInt8,
      .size = sizeof(specific_data_t),
      .detail = {.elements = &Field<vector_t<std::uint8_t>>::kAccess}};
};

template <class T>
struct Field<optional_t<T>> {
  static constexpr const FieldEntry& kValue = Field<T>::kEntry;
  static constexpr FieldExtension kContained = [] {
    if constexpr (requires { Field<T>::kExtension; }) {
      return Field<T>::kExtension;
    } else {
      return FieldExtension{.flags = kValue.flags,
                            .value_size = sizeof(T),
                            .detail = {.elements = kValue.elements()}};
    }
  }();
  static constexpr FieldExtension kExtension{
      .flags = kFieldIsOptional | (kContained.flags & kFieldKindMask),
      .value_size = sizeof(T),
      .detail = {.extension = &kContained},
      .record = kContained.record,
      .value_operations = &kOperations<T>};
  static constexpr FieldEntry kEntry{.type = kValue.type,
                                     .flags = kFieldOnlyExtended,
                                     .size = sizeof(optional_t<T>),
                                     .detail = {.extension = &kExtension}};
};

template <class T>
constexpr FieldEntry Describe(const char* name, std::size_t offset) {
  FieldEntry entry = Field<T>::kEntry;
  entry.name = name;
  entry.offset = static_cast<std::uint32_t>(offset);
  return entry;
}

// Whether trees would keep `field` where they keep `other`, or what they must know of it.
constexpr bool Meets(const FieldEntry& field, const FieldEntry& other) {
  // The built-ins are one step each. std::string_view takes several for each character: with forty
  // fields more than clang allows.
  if (__builtin_strcmp(field.name, "unique_id") == 0) return true;
  const std::size_t length = __builtin_strlen(other.name);
  if (&field == &other || __builtin_strncmp(field.name, other.name, length) != 0) return false;
  const std::string_view name = field.name + length;
  // Not EffectiveFlags(): under the sanitizers the test of a pointer is no constant.
  const bool is_extended = other.flags & kFieldHasExtension ||
                           (other.flags & kFieldLowPartMask) == kFieldOnlyExtended;
  const std::uint32_t flags = is_extended ? other.detail.extension->flags : other.flags;
  return name.empty() ||
         (name == "_type" && (other.type == kTypeVariant || other.type == kTypeAny)) ||
         (name == "_initialized" && flags & kFieldIsOptional) ||
         (name == "_enabled" && flags & kFieldIsEnabledValue);
}

// Whether any two of these fields meet, or one of them and one of the bases'.
template <class Base>
constexpr bool HaveMeetingNames(const FieldEntry* fields, const FieldEntry* others) {
  for (const FieldEntry* other = others; !other->IsEnd(); ++other) {
    for (const FieldEntry* field = fields; other->name && !field->IsEnd(); ++field) {
      if (field->name && (Meets(*field, *other) || Meets(*other, *field))) return true;
    }
  }
  if constexpr (Base::kFieldCount > 0) {
    return HaveMeetingNames<typename Base::Base>(fields, kDeclaration<typename Base::Self>.fields);
  } else {
    return false;
  }
}

// Stops the compiler, since it is no constant.
inline void TreesCannotTellTheseFieldsApart() {}

// A base without fields leaves no trace.
template <class T, class Base, class... Fields>
constexpr auto Declare(const T*, const Base*, serid_t serid, const char* name, Fields... fields) {
  static_assert(!std::is_polymorphic_v<T>, "a record is plain data");
  const FieldEntry own[] = {fields..., FieldEntry()};
  if (HaveMeetingNames<Base>(own, own)) TreesCannotTellTheseFieldsApart();
  if constexpr (Base::kFieldCount > 0) {
    constexpr std::uint32_t kFlags = FlagsOf(ValueKind::InlineRecord) | kFieldIsBase;
    return Declaration<T, 1 + sizeof...(fields), Base>{
        serid, name, {NestedRecord<typename Base::Self, kFlags>::kEntry, fields..., FieldEntry()}};
  } else {
    return Declaration<T, sizeof...(fields), Base>{serid, name, {fields..., FieldEntry()}};
  }
}

template <class T, template <class> class Codec>
struct Value {
  static constexpr Codec<T> kCodec{};
  static constexpr std::uint32_t kFlags =
      kFieldHasExtension | kFieldHasCodec | FlagsOf(ValueKind::Record);
  static constexpr FieldExtension kExtension{.flags = kFlags, .value_size = sizeof(T)};
};

template <class T, template <class> class Codec>
constexpr Declaration<T, 1, NoDeclaration> DeclareValue(serid_t serid, const char* name) {
  using ThisValue = Value<T, Codec>;
  return {serid,
          name,
          {FieldEntry{.type = serid,
                      .name = "",
                      .flags = ThisValue::kFlags,
                      .size = sizeof(T),
                      .codec = &ThisValue::kCodec,
                      .detail = {.extension = &ThisValue::kExtension}},
           FieldEntry()}};
}

}  // namespace record

#define OXU_PRAGMA_(text) _Pragma(#text)

// Where this stands, the type's own DescribeRecord is not declared yet: it finds that of the
// nearest base.
#define OXU_NEAREST_RECORD_(Type) \
  decltype(DescribeRecord(static_cast<const Type*>(nullptr), ::oxu::record::Tag()))

#define OXU_FIELDS_(...) __VA_OPT__(OXU_REPEAT_(OXU_FIELD_(__VA_ARGS__)))
#define OXU_FIELD_(field, ...)                                                    \
  , ::oxu::record::Describe<decltype(Self::field)>(#field, offsetof(Self, field)) \
        __VA_OPT__(OXU_NEXT_ OXU_PARENTHESES_(__VA_ARGS__))
#define OXU_NEXT_() OXU_FIELD_
#define OXU_PARENTHESES_ ()

// Each scan of its text expands one more field: enough for 64.
#define OXU_REPEAT_(...) OXU_SCAN16_(OXU_SCAN16_(OXU_SCAN16_(OXU_SCAN16_(__VA_ARGS__))))
#define OXU_SCAN16_(...) OXU_SCAN4_(OXU_SCAN4_(OXU_SCAN4_(OXU_SCAN4_(__VA_ARGS__))))
#define OXU_SCAN4_(...) OXU_SCAN_(OXU_SCAN_(OXU_SCAN_(OXU_SCAN_(__VA_ARGS__))))
#define OXU_SCAN_(...) __VA_ARGS__

}  // namespace oxu
