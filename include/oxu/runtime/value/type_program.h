// Type programs: short byte strings that say how a value lies in memory, for code that has to copy,
// end, store and restore values whose C++ type it doesn't know.
//
//   const MetaTypeNode& node = types::kNodeOf<vector_t<string_t>>;
//
// kNodeOf makes the program from the type itself. Programs may also come from a host: everything
// here stays within a program's bytes, whatever they say, but what the bytes say is trusted. See
// oxu/runtime/value/typed_value.h for what can be done with a node.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/coded_types.h>
#include <oxu/runtime/value/descriptor.h>
#include <oxu/runtime/value/optional.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu::types {

class any_t;

// What a program begins with.
enum class Opcode : std::uint8_t {
  kReference = 0,  // u8 index: the type that the entry of the type table describes
  kPrimitive = 1,  // u8 PrimitiveCode
  kPointer = 2,    // node of the target; the value doesn't own it
  kArray = 3,      // node of the elements, which fill the value
  kTuple = 4,      // u8, then a block of fields without names
  kStructure = 5,  // u8 index of a prototype in the type table, then two blocks of fields
  kInterface = 6,  // u32 interface id, two varints, a block: a pointer with a reference
  kVector = 7,     // node of the elements
  kOptional = 8,   // node of the value, which a flag follows
  kAlias = 9,      // u8 index of an entry that describes an interface
  kRange = 10,     // block with the node of the elements, block with the node of storage for them
  kRecord = 11,    // the type table is a StructureDescriptor
  kUnknown = 0xFF,
};

enum class PrimitiveCode : std::uint32_t {
  kNothing = 0,
  kChar = 1,
  kWideChar = 2,
  kChar32 = 3,
  kTextView = 4,
  kWideTextView = 5,
  kText32View = 6,
  kString = 7,
  kWideString = 8,
  kString32 = 9,
  kInt8 = 16,
  kUint8 = 17,
  kInt16 = 18,
  kUint16 = 19,
  kInt32 = 20,
  kUint32 = 21,
  kInt64 = 22,
  kUint64 = 23,
  kAny = 32,
  kBool = 33,
  kDouble = 34,
  kBytes16 = 35,
};

enum NodeFlags : std::uint8_t {
  kNodeIsConst = 0x01,        // of a pointer's target: never written through
  kNodeZeroIsDefault = 0x02,  // memory filled with zeros is a value
  kNodeNeedsNoEnd = 0x04,     // trivially destructible
  kNodeIsPlain = 0x08,        // copied byte for byte
  kNodeIsMovable = 0x10,      // moved byte for byte
  kNodeIsTrivial = 0x1E,
};

// A program with the size of its values.
class MetaTypeNode {
 public:
  using Program = byte_range_t;

  // The node of nothing, which an empty any_t has.
  constexpr MetaTypeNode() : MetaTypeNode(PrimitiveCode::kNothing, 0, 0x1F) {}
  constexpr MetaTypeNode(PrimitiveCode code, std::uint32_t size, std::uint8_t flags)
      : size_(size), flags_(flags), inline_{1, static_cast<std::uint8_t>(code), 0, 0, 0, 0, 0, 5} {}
  // A program of up to 7 bytes is held in the node; a longer one must outlive it.
  constexpr MetaTypeNode(const void* types, std::uint32_t size, std::uint8_t flags, Program program)
      : types_(types), size_(size), flags_(flags), inline_{} {
    if (program.size() <= kInlineCapacity) {
      std::copy(program.begin(), program.end(), inline_);
      inline_[kInlineCapacity] = static_cast<std::uint8_t>(kInlineCapacity - program.size());
    } else {
      is_inline_ = 0;
      std::construct_at(&far_, program);
    }
  }

  // An array of TypeEntry and prototype pointers, or the StructureDescriptor of a record.
  constexpr const void* types() const { return types_; }
  constexpr std::uint32_t size() const { return size_; }
  constexpr std::uint8_t flags() const { return flags_; }
  constexpr bool Has(NodeFlags flag) const { return (flags_ & flag) != 0; }
  constexpr Program Payload() const {
    if (!(is_inline_ & 1)) return far_;
    return {inline_,
            inline_ + kInlineCapacity - std::min(inline_[kInlineCapacity], kInlineCapacity)};
  }

 private:
  static constexpr std::uint8_t kInlineCapacity = 7;

  const void* types_ = nullptr;
  std::uint32_t size_;
  std::uint8_t flags_;
  std::uint8_t is_inline_ = 1;
  union {
    std::uint8_t inline_[kInlineCapacity + 1];
    Program far_;
  };
};

// What a type table points to for each type that programs refer to by index.
struct TypeEntry {
  const std::uint8_t* block;  // holds a node
  const void* types;
};

struct TypeField {
  const char* name;
  std::uint32_t offset;
  MetaTypeNode node;
};

// Reads programs. A read beyond the end gives 0 or nothing, and from then on IsWhole() is false.
class MetaInfoReader {
 public:
  using Block = MetaTypeNode::Program;

  constexpr explicit MetaInfoReader(Block bytes) : rest_(bytes) {}

  constexpr bool AtEnd() const { return rest_.empty(); }
  constexpr bool IsWhole() const { return whole_; }

  constexpr std::uint8_t ReadByte() {
    const Block byte = ReadBytes(1);
    return byte.empty() ? 0 : byte[0];
  }
  // Seven bits in each byte, the lowest first. One of more than five bytes reads as 0.
  constexpr std::uint32_t ReadVarUInt() {
    std::uint32_t value = 0;
    for (int shift = 0; shift < 35; shift += 7) {
      const std::uint8_t byte = ReadByte();
      value |= static_cast<std::uint32_t>(byte & 0x7F) << shift;
      if (!(byte & 0x80)) return whole_ ? value : 0;
    }
    return 0;
  }
  constexpr std::uint32_t ReadUInt32() {
    std::uint32_t value = 0;
    for (int shift = 0; shift < 32; shift += 8) value |= std::uint32_t{ReadByte()} << shift;
    return value;
  }
  constexpr Block ReadBlock() { return ReadBytes(ReadVarUInt()); }
  // The rest of the bytes is the node's program.
  constexpr MetaTypeNode ReadTypeNode(const void* types) {
    const std::uint8_t flags = ReadByte();
    const std::uint32_t size = ReadVarUInt();
    whole_ = whole_ && !rest_.empty();
    return MetaTypeNode(types, size, flags, std::exchange(rest_, Block()));
  }
  constexpr TypeField ReadField(const void* types) {
    const Block name = ReadBytes(ReadByte());
    TypeField field{"", ReadVarUInt(), {}};
    if (!name.empty() && name[name.size() - 1] == 0) {
      field.name = reinterpret_cast<const char*>(name.data());
    }
    MetaInfoReader node(ReadBlock());
    field.node = node.ReadTypeNode(types);
    whole_ = whole_ && node.whole_;
    return field;
  }
  static MetaTypeNode ReadNestedType(const TypeEntry& entry) {
    MetaInfoReader length({entry.block, entry.block + 5});
    const std::uint32_t size = length.ReadVarUInt();
    const std::uint8_t* const first = length.rest_.begin();
    return MetaInfoReader({first, first + size}).ReadTypeNode(entry.types);
  }

 private:
  constexpr Block ReadBytes(std::size_t count) {
    if (count > rest_.size()) {
      whole_ = false;
      rest_ = {};
      return {};
    }
    const Block bytes = rest_.first(count);
    rest_.remove_prefix(count);
    return bytes;
  }

  Block rest_;
  bool whole_ = true;
};

// The first instruction of a program with its operands. References and aliases are followed: the
// opcode is never one of these two, and kUnknown for what is no program.
struct TypeShape {
  explicit TypeShape(const MetaTypeNode& node);
  TypeShape(const TypeShape&) = delete;  // the fields may lie in its node
  TypeShape& operator=(const TypeShape&) = delete;

  Opcode opcode = Opcode::kUnknown;
  PrimitiveCode primitive = PrimitiveCode::kNothing;
  MetaTypeNode node;                // the one that the program belongs to, behind all references
  MetaTypeNode element;             // of a pointer, array, vector, optional or range
  MetaTypeNode storage;             // of a range
  MetaInfoReader::Block fields[2];  // of a tuple or structure
  const void* prototype = nullptr;  // of a structure
  iid_t interface_id = 0;

  // Of a record.
  const StructureDescriptor& descriptor() const {
    return *static_cast<const StructureDescriptor*>(node.types());
  }

  // Calls visit(const TypeField&) for each field in order.
  template <class Visit>
  void ForEachField(Visit visit) const {
    for (const MetaInfoReader::Block& list : fields) {
      for (MetaInfoReader reader(list); !reader.AtEnd();) {
        const TypeField field = reader.ReadField(node.types());
        if (reader.IsWhole()) visit(field);
      }
    }
  }

 private:
  bool ReadOperands(MetaInfoReader reader);
};

// A plain structure gets its program from a list of its fields:
//
//   template <>
//   struct oxu::types::Structure<Point> {
//     static inline const Point kPrototype{};  // what new ones are copied from
//     static constexpr std::tuple kFields{OXU_TYPE_FIELD(Point, x), OXU_TYPE_FIELD(Point, y)};
//   };
template <class T>
struct Structure;

#define OXU_TYPE_FIELD(Type, member) \
  ::oxu::types::StructureField<decltype(Type::member)> { #member, offsetof(Type, member) }

template <class T>
struct StructureField {
  std::string_view name;
  std::size_t offset;
};

// The machinery.

// clang-format off
using Primitives = CodedTypes<
    CodedType<PrimitiveCode::kChar, char>,
    CodedType<PrimitiveCode::kWideChar, char16_t>,
    CodedType<PrimitiveCode::kChar32, char32_t>,
    CodedType<PrimitiveCode::kTextView, string_view_t>,
    CodedType<PrimitiveCode::kWideTextView, wstring_view_t>,
    CodedType<PrimitiveCode::kText32View, basic_string_view_t<char32_t>>,
    CodedType<PrimitiveCode::kString, string_t>,
    CodedType<PrimitiveCode::kWideString, wstring_t>,
    CodedType<PrimitiveCode::kString32, basic_string_t<char32_t>>,
    CodedType<PrimitiveCode::kInt8, std::int8_t>,
    CodedType<PrimitiveCode::kUint8, std::uint8_t>,
    CodedType<PrimitiveCode::kInt16, std::int16_t>,
    CodedType<PrimitiveCode::kUint16, std::uint16_t>,
    CodedType<PrimitiveCode::kInt32, std::int32_t>,
    CodedType<PrimitiveCode::kUint32, std::uint32_t>,
    CodedType<PrimitiveCode::kInt64, std::int64_t>,
    CodedType<PrimitiveCode::kUint64, std::uint64_t>,
    CodedType<PrimitiveCode::kAny, any_t>,
    CodedType<PrimitiveCode::kBool, bool>,
    CodedType<PrimitiveCode::kDouble, double>,
    CodedType<PrimitiveCode::kBytes16, std::array<std::uint8_t, 16>>>;
// clang-format on

template <class T>
concept IsPrimitive = Primitives::kHas<T>;
template <class T>
concept IsRecord = requires {
  RecordType<T>::kDescriptor;
};

namespace detail {

// A small vector for constant expressions.
template <class Item, std::size_t Capacity>
struct Buffer {
  constexpr void Add(Item item) {
    if (size == Capacity) throw "the program is too long";
    items[size++] = item;
  }
  template <std::size_t Size>
  constexpr std::array<Item, Size> ToArray() const {
    std::array<Item, Size> array{};
    std::copy_n(items, Size, array.begin());
    return array;
  }

  Item items[Capacity] = {};
  std::size_t size = 0;
};

struct ProgramWriter {
  constexpr void Write(std::uint8_t byte) { bytes.Add(byte); }
  constexpr void Write(Opcode opcode) { Write(static_cast<std::uint8_t>(opcode)); }
  constexpr void Write(MetaTypeNode::Program program) {
    for (const std::uint8_t byte : program) Write(byte);
  }
  constexpr void WriteVarUInt(std::size_t value) {
    for (; value > 0x7F; value >>= 7) Write(static_cast<std::uint8_t>(value | 0x80));
    Write(static_cast<std::uint8_t>(value));
  }
  // Writes what write(ProgramWriter&) writes, with its length in front.
  template <class WriteContent>
  constexpr void WriteBlock(WriteContent write) {
    ProgramWriter content;
    content.types = types;
    write(content);
    WriteVarUInt(content.bytes.size);
    Write({content.bytes.items, content.bytes.items + content.bytes.size});
    types = content.types;
  }
  constexpr void WriteIndexOf(const void* type) {
    Write(static_cast<std::uint8_t>(types.size));
    types.Add(type);
  }
  template <class T>
  constexpr void WriteNodeOf();

  Buffer<std::uint8_t, 1024> bytes;
  Buffer<const void*, 64> types;
};

template <class T>
inline constexpr std::uint8_t kFlagsOfClass =
    std::is_trivially_copyable_v<T> ? kNodeNeedsNoEnd | kNodeIsPlain | kNodeIsMovable : 0;

// How a type's program is written, and the flags of its node.
template <class T>
struct TypeWriter;

template <IsPrimitive T>
struct TypeWriter<T> {
  static constexpr std::uint8_t kFlags = std::is_same_v<T, any_t>          ? kNodeIsMovable
                                         : std::is_trivially_copyable_v<T> ? kNodeIsTrivial
                                                                           : 0;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kPrimitive);
    out.Write(static_cast<std::uint8_t>(Primitives::kCodeOf<T>));
  }
};

template <IsRecord T>
struct TypeWriter<T> {
  static constexpr std::uint8_t kFlags = kFlagsOfClass<T>;
  static constexpr void Write(ProgramWriter& out) { out.Write(Opcode::kRecord); }
};

template <class T>
requires requires { Structure<T>::kFields; }
struct TypeWriter<T> {
  static constexpr std::uint8_t kFlags = kFlagsOfClass<T>;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kStructure);
    out.WriteIndexOf(&Structure<T>::kPrototype);
    out.WriteBlock([](ProgramWriter& list) {
      std::apply([&](auto... fields) { (WriteField(list, fields), ...); }, Structure<T>::kFields);
    });
    out.WriteBlock([](ProgramWriter&) {});
  }
  template <class Field>
  static constexpr void WriteField(ProgramWriter& out, StructureField<Field> field) {
    out.Write(static_cast<std::uint8_t>(field.name.size() + 1));
    for (const char character : field.name) out.Write(static_cast<std::uint8_t>(character));
    out.Write(std::uint8_t{0});
    out.WriteVarUInt(field.offset);
    out.WriteBlock([](ProgramWriter& block) { block.WriteNodeOf<Field>(); });
  }
};

template <class T>
struct TypeWriter<T*> {
  static constexpr std::uint8_t kFlags = kNodeIsTrivial;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kPointer);
    out.WriteNodeOf<T>();
  }
};

template <class T>
requires std::is_base_of_v<IObject, T>
struct TypeWriter<T*> {
  static constexpr std::uint8_t kFlags = kNodeZeroIsDefault | kNodeIsMovable;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kInterface);
    for (int shift = 0; shift < 32; shift += 8)
      out.Write(static_cast<std::uint8_t>(T::Id >> shift));
    for (int unused = 0; unused < 3; ++unused) out.WriteVarUInt(0);
  }
};
template <class T>
struct TypeWriter<ObjectPtr<T>> : TypeWriter<T*> {};

template <class T, std::size_t Length>
struct TypeWriter<T[Length]> {
  static constexpr std::uint8_t kFlags = TypeWriter<T>::kFlags;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kArray);
    out.WriteNodeOf<T>();
  }
};

template <class T>
struct TypeWriter<vector_t<T>> {
  static constexpr std::uint8_t kFlags = kNodeZeroIsDefault | kNodeIsMovable;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kVector);
    out.WriteNodeOf<T>();
  }
};

template <class T>
struct TypeWriter<optional_t<T>> {
  static constexpr std::uint8_t kFlags = TypeWriter<T>::kFlags | kNodeZeroIsDefault;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kOptional);
    out.WriteNodeOf<T>();
  }
};

template <class T>
struct TypeWriter<range_t<T*>> {
  static constexpr std::uint8_t kFlags = kNodeIsTrivial;
  static constexpr void Write(ProgramWriter& out) {
    out.Write(Opcode::kRange);
    out.WriteBlock([](ProgramWriter& block) { block.WriteNodeOf<T>(); });
    out.WriteBlock(
        [](ProgramWriter& block) { block.WriteNodeOf<vector_t<std::remove_const_t<T>>>(); });
  }
};

template <class T>
inline constexpr ProgramWriter kWritten = [] {
  ProgramWriter writer;
  TypeWriter<T>::Write(writer);
  return writer;
}();
template <class T>
inline constexpr auto kProgramOf = kWritten<T>.bytes.template ToArray<kWritten<T>.bytes.size>();
template <class T>
inline constexpr auto kTypesOf = kWritten<T>.types.template ToArray<kWritten<T>.types.size>();

// Whether the program needs a type table or a descriptor.
template <class T>
inline constexpr bool kNeedsTypes = IsRecord<T> || kWritten<T>.types.size != 0;

template <class T>
constexpr const void* TypeTableOf() {
  if constexpr (IsRecord<T>) {
    return RecordType<T>::kDescriptor;
  } else if constexpr (kNeedsTypes<T>) {
    return kTypesOf<T>.data();
  }
  return nullptr;
}

}  // namespace detail

// The node of a C++ type that programs can describe: numbers, strings and views of them, any_t,
// declared records and structures as above, interfaces, and pointers, arrays, vectors, optionals
// and ranges of all these.
template <class T>
inline constexpr MetaTypeNode kNodeOf{detail::TypeTableOf<T>(), sizeof(T),
                                      detail::TypeWriter<T>::kFlags, detail::kProgramOf<T>};

namespace detail {

template <class T>
inline constexpr ProgramWriter kWrittenBlock = [] {
  ProgramWriter writer;
  writer.WriteBlock([](ProgramWriter& block) {
    block.Write(kNodeOf<T>.flags());
    block.WriteVarUInt(sizeof(T));
    block.Write(kProgramOf<T>);
  });
  return writer;
}();
template <class T>
inline constexpr auto kBlockOf =
    kWrittenBlock<T>.bytes.template ToArray<kWrittenBlock<T>.bytes.size>();
template <class T>
inline constexpr TypeEntry kEntryOf{kBlockOf<T>.data(), kNodeOf<T>.types()};

// A type whose program needs types of its own is referred to.
template <class T>
constexpr void ProgramWriter::WriteNodeOf() {
  using Value = std::remove_const_t<T>;
  Write(
      static_cast<std::uint8_t>(kNodeOf<Value>.flags() | (std::is_const_v<T> ? kNodeIsConst : 0)));
  WriteVarUInt(sizeof(T));
  if constexpr (kNeedsTypes<Value>) {
    Write(Opcode::kReference);
    WriteIndexOf(&kEntryOf<Value>);
  } else {
    Write(kProgramOf<Value>);
  }
}

}  // namespace detail

inline TypeShape::TypeShape(const MetaTypeNode& outer) : node(outer) {
  constexpr int kMostReferences = 16;
  bool is_alias = false;
  for (int references = 0; references <= kMostReferences; ++references) {
    MetaInfoReader reader(node.Payload());
    const auto code = static_cast<Opcode>(reader.ReadByte());
    if (is_alias && code != Opcode::kInterface) return;
    if (code != Opcode::kReference && code != Opcode::kAlias) {
      opcode = code;
      if (!ReadOperands(reader)) opcode = Opcode::kUnknown;
      return;
    }
    const std::uint8_t index = reader.ReadByte();
    if (!reader.IsWhole() || !node.types()) return;
    is_alias = code == Opcode::kAlias;
    node =
        MetaInfoReader::ReadNestedType(*static_cast<const TypeEntry* const*>(node.types())[index]);
  }
}

// False for a program that is cut short and for an unknown opcode.
inline bool TypeShape::ReadOperands(MetaInfoReader reader) {
  switch (opcode) {
    case Opcode::kPrimitive:
      primitive = static_cast<PrimitiveCode>(reader.ReadByte());
      break;
    case Opcode::kPointer:
    case Opcode::kArray:
    case Opcode::kVector:
    case Opcode::kOptional:
      element = reader.ReadTypeNode(node.types());
      break;
    case Opcode::kTuple:
      reader.ReadByte();
      fields[0] = reader.ReadBlock();
      break;
    case Opcode::kStructure: {
      const std::uint8_t index = reader.ReadByte();
      if (!node.types()) return false;
      prototype = static_cast<const void* const*>(node.types())[index];
      fields[0] = reader.ReadBlock();
      fields[1] = reader.ReadBlock();
      break;
    }
    case Opcode::kInterface:
      interface_id = reader.ReadUInt32();
      reader.ReadVarUInt();
      reader.ReadVarUInt();
      reader.ReadBlock();
      break;
    case Opcode::kRange: {
      MetaInfoReader first(reader.ReadBlock());
      element = first.ReadTypeNode(node.types());
      MetaInfoReader second(reader.ReadBlock());
      storage = second.ReadTypeNode(node.types());
      if (!first.IsWhole() || !second.IsWhole()) return false;
      break;
    }
    case Opcode::kRecord:
      return node.types() != nullptr;
    default:
      return false;
  }
  return reader.IsWhole();
}

}  // namespace oxu::types
