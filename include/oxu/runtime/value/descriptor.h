// What the framework knows about a type of record: what serializers, storages and proxies walk
// when they handle a record whose C++ type they don't know.
//
// Nobody writes a descriptor: OXU_RECORD (oxu/runtime/value/record.h) makes it from the record's
// declaration. Descriptors and all that they point to are constant data, complete before the first
// call, and live as long as the module.
#pragma once

#include <cstddef>
#include <cstdint>

namespace oxu {

struct IAllocator;
struct IFieldCodec;
struct IValueTransformator;
struct IVectorAccess;
struct FieldExtension;
struct StructureDescriptor;

// Names a type of record, for good: it is stored and sent.
using serid_t = std::uint32_t;
namespace types {
using oxu::serid_t;
}

// Makes, copies and ends values of one type. Construct and the assignments raise what the type's
// own copying raises, std::bad_alloc as a rule; Clone too, and then frees what it took.
struct RecordOperations {
  // In memory of the type's size: a copy of `source`, or the default value when that is null.
  virtual void Construct(void* place, const void* source) const = 0;
  // The same in new memory of `allocator`; null when that has none.
  virtual void* Clone(const void* source, IAllocator* allocator) const = 0;
  // Does not free the memory.
  virtual void Destroy(void* value) const = 0;
  virtual void CopyAssign(const void* source, void* target) const = 0;
  virtual void MoveAssign(void* source, void* target) const = 0;

 protected:
  ~RecordOperations() = default;
};

// The types of basic values. Signed and unsigned integers share a code. Every number from
// kFirstRecordType up is the serid of a record.
enum TypeCode : std::uint32_t {
  kTypeChar = 0x07,
  kTypeInt8 = 0x0F,
  kTypeInt16 = 0x11,
  kTypeInt32 = 0x12,
  kTypeInt64 = 0x13,
  kTypeDouble = 0x20,
  kTypeString = 0x21,
  kTypeNothing = 0x25,  // neither stored nor restored
  kTypeBool = 0x26,
  kTypeDateTime = 0x27,
  kTypeVariant = 0x28,
  kTypeByteRange = 0x29,
  kTypeWideString = 0x40,
  kTypeTextView = 0x42,
  kTypeWideTextView = 0x43,
  kTypeFloat = 0x44,
  kTypeFixedString = 0x45,
  kTypeFixedWideString = 0x46,
  kTypeAny = 0x47,
  kFirstRecordType = 0x1000,
};

enum FieldFlags : std::uint32_t {
  kFieldByPointer = 0x00000010,  // the field holds a pointer to the value
  kFieldIsKey = 0x00000040,      // names its record among others of a vector
  kFieldIsBase = 0x00000080,
  kFieldIsVector = 0x00002000,
  kFieldIsArray = 0x00004000,         // `size` bytes in place
  kFieldWholeByPointer = 0x00008000,  // the field holds a pointer to a vector or array
  kFieldIsEnabledValue = 0x01000000,  // a bool behind the value tells whether it is in force
  kFieldIsOptional = 0x02000000,      // a bool behind the value tells whether it exists
  kFieldHasExtension = 0x20000000,
  kFieldHasCodec = 0x40000000,
  kFieldIsSpecificData = 0x80000000,  // goes through the caller's data transformator

  kFieldLowPartMask = 0x00000FFF,
  kFieldOnlyExtended = 0x00000025,  // as low part: all flags are in the extension
  kFieldKindMask = 0x00FF0000,
  kFieldTableEnd = 0xFFFFFFFF,
};

// How a field holds its value; stands in the flags at kFieldKindMask.
enum class ValueKind : std::uint32_t {
  Basic = 0,
  Record = 1,           // in place
  RecordReference = 2,  // {object, serid, allocator}
  AnyRecord = 3,        // an anyptr_t
  InlineRecord = 4,     // in place; stored as if its fields were the outer record's own
  Interface = 6,        // a pointer without a reference
  OwnedInterface = 7,
};
constexpr std::uint32_t FlagsOf(ValueKind kind) { return static_cast<std::uint32_t>(kind) << 16; }

// A type of record is referred to through the cell that holds its descriptor's address.
using DescriptorCell = const StructureDescriptor*;

// The one of the two that the flags beside it ask for.
union FieldDetail {
  const IVectorAccess* elements = nullptr;  // of a vector or an array
  const FieldExtension* extension;
};

// Hosts and other modules read these tables too: the members of the next three structures stay in
// their order.

// What an entry has no room for.
struct FieldExtension {
  std::uint32_t kind = 2;
  std::uint32_t secondary_flags = 0;  // kFieldIsSpecificData: the value was transformed
  std::uint32_t flags = 0;            // stand in for the entry's flags in every respect
  std::uint32_t reserved = 2;
  std::uint32_t value_size = 0;                        // without the bool behind the value
  FieldDetail detail = {};                             // an optional has an extension for its value
  const DescriptorCell* record = nullptr;              // of a nested record
  const RecordOperations* value_operations = nullptr;  // of the value inside an optional

  constexpr const IVectorAccess* elements() const {
    return IsOptional() ? nullptr : detail.elements;
  }
  constexpr const FieldExtension* contained() const {
    return IsOptional() ? detail.extension : nullptr;
  }

 private:
  constexpr bool IsOptional() const { return flags & kFieldIsOptional; }
};

// One field of a record. Tables of fields end with an entry whose flags are kFieldTableEnd.
struct FieldEntry {
  std::uint32_t type = 0;      // a TypeCode or a serid
  const char* name = nullptr;  // null for a base record
  std::uint32_t flags = kFieldTableEnd;
  std::uint32_t offset = 0;
  std::uint32_t size = 0;
  const IFieldCodec* codec = nullptr;            // stores and restores the value by itself
  IValueTransformator* transformator = nullptr;  // handed to storages with the value
  FieldDetail detail = {};
  const void* reserved = nullptr;

  constexpr bool IsEnd() const { return flags == kFieldTableEnd; }
  constexpr const IVectorAccess* elements() const {
    return IsExtended() ? nullptr : detail.elements;
  }
  constexpr const FieldExtension* extension() const {
    return IsExtended() ? detail.extension : nullptr;
  }
  constexpr std::uint32_t EffectiveFlags() const {
    return extension() ? extension()->flags : flags;
  }
  constexpr ValueKind Kind() const {
    return static_cast<ValueKind>((EffectiveFlags() & kFieldKindMask) >> 16);
  }

 private:
  constexpr bool IsExtended() const {
    return flags & kFieldHasExtension || (flags & kFieldLowPartMask) == kFieldOnlyExtended;
  }
};

struct StructureDescriptor {
  serid_t serid;
  const char* name;
  std::uint32_t size;
  const FieldEntry* fields;
  const RecordOperations* operations;
};

// RecordType<T>::kDescriptor is the descriptor of a type that OXU_RECORD declared, for headers that
// oxu/runtime/value/record.h stands on. Other types have no definition of it.
template <class T>
struct RecordType;

}  // namespace oxu
