/*
 * Restores a value by walking its type and taking the bytes for each part in the order in which
 * ValueWriter puts them out. Read chooses by opcode, and the methods for the single kinds call it
 * again for what lies inside, with one more step in the path. All bytes pass through ReadBytes,
 * whose count lets ReadVector judge how many elements a stream may claim. The first failure ends
 * the walk, and what was read until then stays in the value, but an any_t keeps its old content
 * until the new one is complete.
 */
#include "oxu/serialization/type_programs/value_reader.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>
#include <utility>

#include "oxu/serialization/type_programs/text_units.h"

namespace oxu {

using types::MetaTypeNode;
using types::Opcode;
using types::TypeField;
using types::detail::At;
using types::detail::ErasedVector;

namespace {

// What texts and vectors grow by before any of their bytes have arrived.
constexpr std::size_t kFirstStep = 65536;

// New elements have their default value.
void Resize(const MetaTypeNode& element, ErasedVector& vector, std::size_t size) {
  // Sizes here are in bytes and must be multiples of the element's size.
  const auto old_size = static_cast<std::size_t>(vector.end - vector.begin);
  if (size <= old_size) {
    types::DestroyRange(element, vector.begin + size, vector.end);
    vector.end = vector.begin + size;
    return;
  }
  if (size > static_cast<std::size_t>(vector.capacity_end - vector.begin)) {
    ErasedVector grown(vector.memory);
    // Allocated before the vector is touched: if this throws, the vector is as it was.
    grown.begin = static_cast<std::byte*>(grown.memory.AllocateOrThrow(size));
    grown.capacity_end = grown.begin + size;
    types::MoveConstructRange(element, grown.begin, vector.begin, vector.end);
    std::swap(vector.begin, grown.begin);
    // The old end pointed into the old storage, so it is worked out anew from the new beginning.
    vector.end = vector.begin + old_size;
    vector.capacity_end = grown.capacity_end;
  }
  types::ConstructDefaultRange(element, vector.end, vector.begin + size);
  // Moved only when the new elements exist, so that the vector does not count any that were not
  // constructed.
  vector.end = vector.begin + size;
}

}  // namespace

result_t ValueReader::Read(const MetaTypeNode& node, void* value, Place place) {
  // Depth 200 still passes, 201 does not. An any_t can hold another one, so it is the stream that
  // decides how deep this recursion goes, and the limit keeps it from using up the stack.
  if (ValuePath::DepthOf(place.path) > ValuePath::kMostNested) return eInsufficientResources;
  const types::TypeShape shape(node);
  switch (shape.opcode) {
    case Opcode::kPrimitive:
      return ReadPrimitive(shape.primitive, value, place);
    case Opcode::kPointer:
      return ReadPointer(shape.element, *static_cast<void**>(value), place);
    case Opcode::kArray: {
      // Read only to get past it: the number of elements comes from the size of the array type.
      std::uint64_t ignored_count = 0;
      const result_t result = ReadNumber(&ignored_count);
      auto* const first = static_cast<std::byte*>(value);
      return Failed(result) ? result
                            : ReadElements(shape.element, first, first + shape.node.size(), place);
    }
    case Opcode::kVector:
      return ReadVector(shape.element, *static_cast<ErasedVector*>(value), place);
    case Opcode::kRange:
      return ReadRange(shape.element, static_cast<std::byte**>(value), place);
    case Opcode::kTuple:
    case Opcode::kStructure: {
      result_t result = sOk;
      shape.ForEachField([&](const TypeField& field) {
        // ForEachField goes on to the next field regardless, so after a failure the rest are
        // skipped here.
        if (Failed(result)) return;
        const ValuePath path(shape.opcode == Opcode::kTuple ? "item" : field.name, place.path);
        // A field is as new as the structure around it, so is_new is handed down unchanged.
        result = Read(field.node, At(value, field.offset), {&path, place.is_new});
      });
      return result;
    }
    case Opcode::kOptional:
      return ReadOptional(shape.element, value, place);
    case Opcode::kInterface:
      return FailAt(tracer_, place.path, eNotImplemented, shape.interface_id);
    case Opcode::kRecord:
      return eNotSupported;
    default:
      return FailAt(tracer_, place.path, eInvalidType, "unknown type");
  }
}

result_t ValueReader::ReadPrimitive(types::PrimitiveCode code, void* value, Place place) {
  if (code == types::PrimitiveCode::kNothing) return sOk;
  result_t result = sOk;
  const bool is_known = types::Primitives::Visit(code, [&]<class T>(std::type_identity<T>) {
    T& typed = *static_cast<T*>(value);
    if constexpr (std::is_same_v<T, types::any_t>) {
      result = ReadAny(typed, place);
    } else if constexpr (std::is_same_v<T, string_t>) {
      result = ReadText(typed);
    } else if constexpr (IsText<T> && std::is_trivially_copyable_v<T>) {
      result = eNotSupported;  // a view
    } else if constexpr (IsText<T>) {
      // Stored texts are UTF-8, so other characters take the way through a string_t.
      string_t text;
      result = ReadText(text);
      if (Succeeded(result)) result = ConvertText(text, typed);
    } else if constexpr (std::is_same_v<T, bool>) {
      // Not copied as a raw byte, because a bool may hold nothing but 0 or 1.
      result = ReadFlag(&typed);
    } else if constexpr (sizeof(T) == 4 || sizeof(T) == 8) {
      std::uint64_t number = 0;
      result = ReadNumber(&number);
      // Copies the bit pattern, so floats and signed numbers come back as they were. For a
      // four-byte type these are the first four bytes of the number, its low half on a
      // little-endian machine.
      if (Succeeded(result)) std::memcpy(&typed, &number, sizeof(T));
    } else {
      result = ReadBytes(&typed, sizeof(T));
    }
  });
  return is_known ? result : FailAt(tracer_, place.path, eInvalidType, "unknown type");
}

result_t ValueReader::ReadAny(types::any_t& any, Place place) {
  std::uint64_t number = 0;
  result_t result = ReadNumber(&number);
  if (Failed(result)) return result;
  const auto code = static_cast<std::uint32_t>(number);
  types::any_t restored;
  // Code 0 is an empty any_t with nothing behind it, and needs no resolver.
  if (code != 0) {
    MetaTypeNode node;
    if (!resolver_ || !resolver_->Resolve(code, &node)) {
      string_t subject("typeid:0x");
      // Code 18 is shown as typeid:0x00000012.
      StringFormatter(subject, {.width = 8, .fill = '0'}).WriteUnsigned(code, 16);
      return FailAt(tracer_, place.path, eInvalidType, subject);
    }
    if (!restored.Emplace(code, node)) return eOutOfMemory;
    const ValuePath path("any_t::value()", place.path);
    result = Read(node, restored.data(), {&path, true});
  }
  // The old content is replaced only here, after everything has been read.
  if (Succeeded(result)) any = std::move(restored);
  return result;
}

result_t ValueReader::ReadPointer(const MetaTypeNode& target, void*& pointer, Place place) {
  bool is_stored = false;
  const result_t result = ReadFlag(&is_stored);
  if (Failed(result)) return result;
  // An optional that held a value before is read as new, too, so a pointer left in it is cleared
  // and not followed.
  if (place.is_new) {
    if (is_stored) return eNotSupported;
    pointer = nullptr;
    return sOk;
  }
  // Stream and object must agree. A target that is const counts as absent: it goes with a flag of
  // 0 only, and the pointer then stays as it is.
  const bool is_writable = pointer && !target.Has(types::kNodeIsConst);
  if (is_stored && !is_writable) {
    return FailAt(tracer_, place.path, eInvalidType,
                  "invalid indirection (in stream: valid ptr, in object: nullptr or const)");
  }
  if (!is_stored && is_writable) {
    return FailAt(tracer_, place.path, eInvalidType,
                  "invalid indirection (in stream: nullptr, in object: valid ptr)");
  }
  const ValuePath path("deref", place.path);
  return is_stored ? Read(target, pointer, {&path, true}) : sOk;
}

result_t ValueReader::ReadOptional(const MetaTypeNode& node, void* value, Place place) {
  bool is_stored = false;
  const result_t result = ReadFlag(&is_stored);
  if (Failed(result)) return result;
  // The flag lies directly behind the value, at the offset that is the value's size.
  std::byte& flag = *At(value, node.size());
  if (is_stored) {
    if (flag == std::byte()) types::ConstructDefault(node, value);
    // Set before the value is read: if reading fails, the constructed value is still marked as
    // present and will be destroyed in its turn.
    flag = std::byte{1};
    const ValuePath path("optional_t::value()", place.path);
    return Read(node, value, {&path, true});
  }
  // A value may be destroyed only if the flag said that it was there.
  if (std::exchange(flag, std::byte()) != std::byte()) types::Destroy(node, value);
  return sOk;
}

result_t ValueReader::ReadVector(const MetaTypeNode& element, ErasedVector& vector, Place place) {
  const std::size_t stride = element.size();
  if (stride == 0) return FailAt(tracer_, place.path, eInvalidType, "unknown type");
  std::uint64_t count = 0;
  result_t result = ReadNumber(&count);
  if (Failed(result)) return result;
  // Checked before the multiplication, so that the size in bytes stays within 32 bits.
  if (count > 0xFFFFFFFF / stride) return eOutOfMemory;
  const std::size_t size = static_cast<std::size_t>(count) * stride;
  // Elements beyond the stored count are destroyed first; those that remain are read over in
  // place.
  if (size < static_cast<std::size_t>(vector.end - vector.begin)) Resize(element, vector, size);

  // The elements that exist are read first. Then as many are made as have been read until then.
  const std::uint64_t first_byte = bytes_read_;
  for (std::size_t at = 0; Succeeded(result) && at != size;) {
    auto end = static_cast<std::size_t>(vector.end - vector.begin);
    if (at == end) {
      // At least doubles, in whole elements. With a stride of 24 the first step is 65536 / 24 * 24
      // = 65520 bytes; an element larger than 65536 bytes comes alone. A false count thus costs
      // little memory before the source ends.
      end = std::min(size, at + std::max({at, kFirstStep / stride * stride, stride}));
      Resize(element, vector, end);
    }
    result = ReadElements(element, vector.begin + at, vector.begin + end, place);
    at = end;
    // Elements that take no bytes could go on for ever.
    if (at / stride > bytes_read_ - first_byte + kFirstStep) return eInvalidSize;
  }
  return result;
}

result_t ValueReader::ReadRange(const MetaTypeNode& element, std::byte** ends, Place place) {
  const std::size_t stride = element.size();
  if (stride == 0) return FailAt(tracer_, place.path, eInvalidType, "unknown type");
  std::uint64_t count = 0;
  const result_t result = ReadNumber(&count);
  if (Failed(result)) return result;
  // A range can shrink but not grow: 40 bytes with a stride of 8 have room for 5 elements, and a
  // count of 3 moves the end to byte 24.
  if (count > static_cast<std::size_t>(ends[1] - ends[0]) / stride) return eNotSupported;
  if (count != 0 && element.Has(types::kNodeIsConst)) return eNotSupported;
  ends[1] = ends[0] + count * stride;
  return ReadElements(element, ends[0], ends[1], place);
}

result_t ValueReader::ReadElements(const MetaTypeNode& node, std::byte* first, std::byte* last,
                                   Place place) {
  const std::size_t stride = node.size();
  if (stride == 0) return FailAt(tracer_, place.path, eInvalidType, "unknown type");
  if (stride == 1 && node.Has(types::kNodeIsPlain)) {
    const result_t result = ReadBytes(first, static_cast<std::size_t>(last - first));
    if (types::TypeShape(node).primitive == types::PrimitiveCode::kBool) {
      // Any byte but 0 becomes 1, as a bool must not hold other values. This is done after a
      // failed read as well, since some of the bytes may have arrived.
      for (; first != last; ++first) *first = std::byte{*first != std::byte()};
    }
    return result;
  }
  const ValuePath path("[]", place.path);
  result_t result = sOk;
  for (; static_cast<std::size_t>(last - first) >= stride && Succeeded(result); first += stride) {
    result = Read(node, first, {&path, false});
  }
  return result;
}

result_t ValueReader::ReadNumber(std::uint64_t* number) {
  std::uint64_t read = 0;
  std::uint8_t byte = 0;
  do {
    if (const result_t result = ReadBytes(&byte, 1); Failed(result)) return result;
    // The most significant group comes first: 82 2C gives 2, then 2 * 128 + 44 = 300.
    read = read << 7 | (byte & 0x7F);
  } while (byte & 0x80);
  *number = read;
  return sOk;
}

result_t ValueReader::ReadFlag(bool* flag) {
  std::uint8_t byte = 0;
  const result_t result = ReadBytes(&byte, 1);
  if (Succeeded(result)) *flag = byte != 0;
  return result;
}

result_t ValueReader::ReadText(string_t& text) {
  std::uint64_t length = 0;
  result_t result = ReadNumber(&length);
  if (Failed(result)) return result;
  if (length > string_t::max_size()) return eOutOfMemory;
  text.clear();
  while (Succeeded(result) && text.size() != length) {
    const std::size_t old_size = text.size();
    // The length is only a claim, so room is made in steps: 200000 bytes are read up to 65536,
    // 131072 and 200000.
    text.resize_uninitialized(
        std::min<std::size_t>(length, old_size + std::max(old_size, kFirstStep)));
    result = ReadBytes(text.data() + old_size, text.size() - old_size);
    // Cuts off the last step, whose characters may never have been set.
    if (Failed(result)) text.resize_uninitialized(old_size);
  }
  return result;
}

result_t ValueReader::ReadBytes(void* bytes, std::size_t size) {
  // Counts what is asked for, before it is known whether the source has it.
  bytes_read_ += size;
  return source_.Read(bytes, size);
}

}  // namespace oxu
