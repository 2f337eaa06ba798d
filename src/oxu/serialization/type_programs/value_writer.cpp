/*
 * Turns a value into bytes by walking its type. Write chooses by opcode, and the methods for the
 * single kinds put a count, flag or type code in front where one is needed and call Write again
 * for what lies inside. Apart from the code of an any_t, nothing in the output tells the type, so
 * ValueReader has to walk the same one in the same order. The first failure ends the walk, and
 * what the sink has taken by then is not taken back.
 */
#include "oxu/serialization/type_programs/value_writer.h"

#include <bit>
#include <cstring>
#include <type_traits>

#include "oxu/serialization/type_programs/text_units.h"
#include "oxu/serialization/type_programs/varint.h"

namespace oxu {

using types::MetaTypeNode;
using types::Opcode;
using types::TypeField;
using types::detail::At;

result_t ValueWriter::Write(const MetaTypeNode& node, const void* value, const ValuePath* path) {
  if (ValuePath::DepthOf(path) > ValuePath::kMostNested) return eInsufficientResources;
  const types::TypeShape shape(node);
  switch (shape.opcode) {
    case Opcode::kPrimitive:
      return WritePrimitive(shape.primitive, value, path);
    case Opcode::kPointer: {
      const void* const target = *static_cast<const void* const*>(value);
      return WriteFlagged(target != nullptr, "deref", shape.element, target, path);
    }
    case Opcode::kArray:
      return WriteElements(shape.element, value, shape.node.size(), path);
    case Opcode::kVector:
    case Opcode::kRange: {
      // A range is the beginning of a vector.
      const auto* const ends = static_cast<const std::byte* const*>(value);
      return WriteElements(shape.element, ends[0], static_cast<std::size_t>(ends[1] - ends[0]),
                           path);
    }
    case Opcode::kTuple:
    case Opcode::kStructure: {
      result_t result = sOk;
      shape.ForEachField([&](const TypeField& field) {
        if (Failed(result)) return;
        // Lives on the stack of this call, which is long enough: the path is used only by the
        // calls below it.
        const ValuePath place(shape.opcode == Opcode::kTuple ? "item" : field.name, path);
        result = Write(field.node, At(value, field.offset), &place);
      });
      return result;
    }
    case Opcode::kOptional: {
      // The byte behind the value tells whether there is one; without it the storage must not be
      // read as a value.
      const bool is_there = *At(value, shape.element.size()) != std::byte();
      return WriteFlagged(is_there, "optional_t::value()", shape.element, value, path);
    }
    case Opcode::kInterface:
      return FailAt(tracer_, path, eNotImplemented, shape.interface_id);
    case Opcode::kRecord:
      return eNotSupported;
    default:
      return FailAt(tracer_, path, eInvalidType, "unknown type");
  }
}

result_t ValueWriter::WritePrimitive(types::PrimitiveCode code, const void* value,
                                     const ValuePath* path) {
  if (code == types::PrimitiveCode::kNothing) return sOk;
  result_t result = sOk;
  const bool is_known = types::Primitives::Visit(code, [&]<class T>(std::type_identity<T>) {
    const T& typed = *static_cast<const T*>(value);
    if constexpr (std::is_same_v<T, types::any_t>) {
      // Arrays, vectors and ranges have counts, but an any_t has its type code in front.
      result = WriteAny(typed, path);
    } else if constexpr (TextOf<T, char>) {
      result = WriteText(typed);
    } else if constexpr (IsText<T>) {
      string_t text;
      // Converted first, because the length in front counts bytes of UTF-8, not the characters of
      // the source.
      result = ConvertText(typed, text);
      if (Succeeded(result)) result = WriteText(text);
    } else if constexpr (sizeof(T) == 4) {
      // Goes through the unsigned type of the same size, so that the sign is not extended: an
      // int32 of -1 takes five bytes, 8F FF FF FF 7F, and not ten.
      result = WriteNumber(std::bit_cast<std::uint32_t>(typed));
    } else if constexpr (sizeof(T) == 8) {
      result = WriteNumber(std::bit_cast<std::uint64_t>(typed));
    } else {
      result = sink_.Write(&typed, sizeof(T));
    }
  });
  return is_known ? result : FailAt(tracer_, path, eInvalidType, "unknown type");
}

result_t ValueWriter::WriteAny(const types::any_t& any, const ValuePath* path) {
  const result_t result = WriteNumber(any.type_code());
  const ValuePath inner("any_t::value()", path);
  return Failed(result) ? result : Write(any.node(), any.data(), &inner);
}

result_t ValueWriter::WriteFlagged(bool is_there, const char* name, const MetaTypeNode& node,
                                   const void* value, const ValuePath* path) {
  const std::uint8_t flag = is_there;
  // An absent value is this one byte 0. Its address may be null, and is not used then.
  const result_t result = sink_.Write(&flag, 1);
  const ValuePath inner(name, path);
  return Failed(result) || !is_there ? result : Write(node, value, &inner);
}

result_t ValueWriter::WriteElements(const MetaTypeNode& node, const void* first, std::size_t size,
                                    const ValuePath* path) {
  const std::size_t stride = node.size();
  // Tested before the division below, and before a count is written.
  if (stride == 0) return FailAt(tracer_, path, eInvalidType, "unknown type");
  // 40 bytes with a stride of 8 are stored as a count of 5. Arrays have the count, too, though
  // their type fixes it.
  result_t result = WriteNumber(size / stride);
  if (stride == 1 && node.Has(types::kNodeIsPlain)) {
    // Plain elements of one byte go to the sink in a single call, without a walk for each.
    return Failed(result) ? result : sink_.Write(first, size);
  }
  const ValuePath element("[]", path);
  for (std::size_t at = 0; at + stride <= size && Succeeded(result); at += stride) {
    result = Write(node, At(first, at), &element);
  }
  return result;
}

result_t ValueWriter::WriteNumber(std::uint64_t number) {
  std::uint8_t bytes[kLongestVarint];
  // The size must be known first, since WriteVarint fills the bytes from the last to the first.
  const std::size_t size = VarintSize(number);
  WriteVarint(number, size, bytes);
  return sink_.Write(bytes, size);
}

result_t ValueWriter::WriteText(string_view_t text) {
  // The length stands in front and no terminator follows, so a text may contain zero characters.
  const result_t result = WriteNumber(text.size());
  return Failed(result) ? result : sink_.Write(text.data(), text.size());
}

}  // namespace oxu
