/*
 * Turns a described record into a run of bytes whose layout is fixed by the order of the calls
 * alone. Write puts out the header and hands the record to the inherited StoreObject; nested
 * records come back through StoreFields, which frames them, and WriteFields, which goes through
 * their fields. For each field a short cut is tried first, and eNotImplemented sends it on to the
 * general StoreField walk, so both ways must yield the same bytes. All methods append to one
 * shared output and obey one set of flags.
 */
#include "oxu/serialization/binary_serializer/binary_writer.h"

#include <bit>
#include <cstring>
#include <type_traits>

#include <oxu/runtime/text/text_convert.h>
#include <oxu/serialization/field_codec.h>

#include "oxu/serialization/type_programs/value_writer.h"
#include "oxu/serialization/walker/scratch_memory.h"

namespace oxu {
namespace {

// Whatever type of that size the field has.
template <class Bits>
Bits BitsAt(const void* value) {
  Bits bits;
  // Copying avoids reading a float or double through an integer pointer, which the language
  // forbids. The field must have at least sizeof(Bits) bytes.
  std::memcpy(&bits, value, sizeof(bits));
  return bits;
}

}  // namespace

result_t BinaryWriter::Write(const void* record, const StructureDescriptor& descriptor) {
  const result_t result = WriteHeader();
  return Failed(result) ? result : StoreObject(record, descriptor);
}

result_t BinaryWriter::WriteHeader() {
  if (flags_ & eBinaryNoHeader) return sOk;
  if (flags_ & eBinaryStreamFormat) {
    // The last word holds the two lowest flags inverted: flags ending in binary 01 give 2.
    const std::uint32_t header[] = {0x6D727473, 2, ~flags_ & 3};  // "strm"
    return output_.Write(header, sizeof(header));
  }
  // The shift binds tighter than the or, so flags 2 give 0x00020001. Flags above the low 16 bits
  // don't get into the header.
  return output_.WriteFixed(flags_ << 16 | 1);  // 16 bits of version, then 16 of flags
}

result_t BinaryWriter::StoreValue(const FieldLayer& field, const variant_t& value) {
  return WriteValue(value, !field.is_transformed);
}

result_t BinaryWriter::WriteValue(const variant_t& value, bool lasts) {
  result_t result = sOk;
  // A held type that matches none of the branches adds no bytes and counts as success.
  value.Visit([&]<class T>(const T& typed) {
    if constexpr (std::is_same_v<T, string_t> || std::is_same_v<T, wstring_t>) {
      result = WriteText(typed);
    } else if constexpr (HoldsText<T, std::uint8_t>) {
      result = WriteBytes(typed.data(), typed.size(), lasts);
    } else if constexpr (std::is_same_v<T, datetime_t>) {
      result = output_.WriteNumber(typed.ticks);
    } else if constexpr (std::is_same_v<T, double>) {
      result = output_.WriteNumber(std::bit_cast<std::uint64_t>(typed));
    } else if constexpr (std::is_integral_v<T> && sizeof(T) <= 2) {
      // This branch must stand before the next one, because bool is integral too and make_unsigned
      // isn't defined for it.
      result = output_.WriteFixed(typed);
    } else if constexpr (std::is_integral_v<T>) {
      // Keeps the width of the type: a 32-bit -1 goes out as 4294967295, the same number that
      // BitsAt<std::uint32_t> gives in WritePlainValue.
      result = output_.WriteNumber(std::make_unsigned_t<T>(typed));
    }
  });
  return result;
}

result_t BinaryWriter::WriteFields(const StructureDescriptor& descriptor, const void* record) {
  return ForEachField(descriptor, record, [this](const FieldEntry& field, const void* value) {
    // A short cut may answer eNotImplemented only before it has written anything, or the fallback
    // would store the value twice. Other failures are returned at once and not tried again.
    const result_t plain = IsPlain(field) ? WritePlainValue(field.type, value) : eNotImplemented;
    return plain != eNotImplemented ? plain : WriteField(field, value);
  });
}

result_t BinaryWriter::WriteField(const FieldEntry& field, const void* value) {
  // A codec overrides whatever the type says, so it is checked before the short cuts below.
  if (field.codec) return StoreField(FieldLayer(field), value);
  // The flags are compared as a whole: an array with any further flag takes the general way.
  // Elements are one byte each, so the field's size is also their count.
  if (field.type == kTypeInt8 && field.flags == kFieldIsArray) {
    return WriteBytes(value, field.size, true);
  }
  if (field.type == kTypeInt8 && field.flags == kFieldIsVector) {
    const auto& bytes = *static_cast<const vector_t<std::uint8_t>*>(value);
    return WriteBytes(bytes.data(), bytes.size(), true);
  }
  if (const FieldExtension* const extension = field.extension()) {
    constexpr std::uint32_t kNested = kFieldHasExtension | FlagsOf(ValueKind::Record);
    // A record held by value gets neither the presence byte nor the serid that StoreRecord writes
    // for references. The descriptor sits behind two pointers, and either may be null.
    if (extension->flags == kNested && extension->record && *extension->record) {
      return StoreFields(**extension->record, value, RecordLevel::kNested);
    }
    if ((extension->flags & ~kFieldKindMask) == kFieldIsOptional && extension->value_size != 0) {
      return WriteOptional(field, *extension, value);
    }
  }
  return StoreField(FieldLayer(field), value);
}

result_t BinaryWriter::WriteOptional(const FieldEntry& field, const FieldExtension& extension,
                                     const void* value) {
  // The flag lies directly behind the value: with a value_size of 4 it is the byte at offset 4. An
  // absent value is stored as a single 0 and nothing more.
  const bool is_there = static_cast<const std::uint8_t*>(value)[extension.value_size] != 0;
  result_t result = output_.WriteFixed(is_there);
  if (Failed(result) || !is_there) return result;
  const FieldExtension* const contained = extension.contained();
  result =
      contained && contained->flags == 0 ? WritePlainValue(field.type, value) : eNotImplemented;
  // The presence byte is already out, so the walk goes on from the layer of the contained value;
  // starting from the field itself would write presence again.
  return result != eNotImplemented ? result : StoreField(FieldLayer(field).OptionalValue(), value);
}

inline result_t BinaryWriter::WritePlainValue(std::uint32_t type, const void* value) {
  switch (type) {
    case kTypeBool:
      // Any nonzero byte is stored as true, so a bool in memory with the value 2 doesn't reach the
      // output as 2.
      return output_.WriteFixed(BitsAt<std::uint8_t>(value) != 0);
    case kTypeInt8:
      return output_.WriteFixed(BitsAt<std::uint8_t>(value));
    case kTypeInt16:
      return output_.WriteFixed(BitsAt<std::uint16_t>(value));
    case kTypeInt32:
    // Floats go out as the number with the same bits, 1.0 as 1065353216, just as StoreFloat does
    // it.
    case kTypeFloat:
      return output_.WriteNumber(BitsAt<std::uint32_t>(value));
    case kTypeInt64:
    case kTypeDouble:
    case kTypeDateTime:
      return output_.WriteNumber(BitsAt<std::uint64_t>(value));
    case kTypeString:
      return WriteText(*static_cast<const string_t*>(value));
    case kTypeWideString:
      return WriteText(*static_cast<const wstring_t*>(value));
    case kTypeVariant:
      return WritePlainVariant(*static_cast<const variant_t*>(value));
  }
  return eNotImplemented;
}

result_t BinaryWriter::WritePlainVariant(const variant_t& value) {
  const std::uint32_t tag = value.value_tag();
  // Decided before the tag is written, so that the caller can still fall back to StoreField.
  if (tag == types::kVariantInterface || tag > types::kVariantWideString) return eNotImplemented;
  const result_t result = output_.WriteNumber(tag);
  return Failed(result) ? result : WriteValue(value, true);
}

result_t BinaryWriter::StoreText(const FieldLayer&, string_view_t text) { return WriteText(text); }
result_t BinaryWriter::StoreText(const FieldLayer&, wstring_view_t text) { return WriteText(text); }

result_t BinaryWriter::WriteText(string_view_t text) {
  // Empty text has no terminator in either form. In streams a nonempty text counts its terminator:
  // "abc" gives the length 4 and then four bytes, so 0 can only mean empty.
  if (!(flags_ & eBinaryStreamFormat) || text.empty()) {
    return WriteBytes(text.data(), text.size(), true);
  }
  result_t result = output_.WriteNumber(text.size() + 1);
  if (Succeeded(result)) result = output_.WriteRun(text.data(), text.size(), true);
  return Failed(result) ? result : output_.WriteFixed('\0');
}

// The length counts units in both forms. In streams the text itself is UTF-8.
result_t BinaryWriter::WriteText(wstring_view_t text) {
  if (!(flags_ & eBinaryStreamFormat) || text.empty()) {
    const result_t result = output_.WriteNumber(text.size());
    return Failed(result) ? result : output_.WriteNumbers(text);
  }
  string_t narrow;
  result_t result =
      text::ConvertEx<text::Utf16CharConverter, text::Utf8CharConverter>(text, narrow);
  // The number is derived from the UTF-16 units and not from the bytes that follow: "ab" gives 6,
  // then three bytes with the terminator. It can't be used to skip the text.
  if (Succeeded(result)) result = output_.WriteNumber((text.size() + 1) * 2);
  return Failed(result) ? result : output_.Write(narrow.c_str(), narrow.size() + 1);
}

inline result_t BinaryWriter::WriteBytes(const void* bytes, std::size_t size, bool lasts) {
  const result_t result = output_.WriteNumber(size);
  return Failed(result) ? result : output_.WriteRun(bytes, size, lasts);
}

result_t BinaryWriter::StoreFloat(const FieldLayer&, float value) {
  return output_.WriteNumber(std::bit_cast<std::uint32_t>(value));
}

result_t BinaryWriter::StoreAnyValue(const FieldLayer&, const types::any_t& value) {
  return ValueWriter(output_, serializer().tracer()).Write(value.node(), value.data());
}

result_t BinaryWriter::StoreRecord(const FieldLayer&, const void* record,
                                   const StructureDescriptor* descriptor, RecordForm form) {
  if (form == RecordForm::kReference) {
    // A null reference ends after this one byte, and its descriptor isn't touched. Otherwise the
    // serid follows, so the type of the record is known before its fields.
    result_t result = output_.WriteFixed(record != nullptr);
    if (Failed(result) || !record) return result;
    result = output_.WriteNumber(descriptor->serid);
    if (Failed(result)) return result;
  }
  return StoreFields(*descriptor, record, RecordLevel::kNested);
}

result_t BinaryWriter::StoreFields(const StructureDescriptor& descriptor, const void* record,
                                   RecordLevel level) {
  if (!HasRecordEnd(flags_, level)) return WriteFields(descriptor, record);
  BinaryOutput::Gap gap;
  // The size is known only after the fields are written, so room is left here and filled at the
  // end. On a failure in between the gap stays unfilled.
  result_t result = output_.WriteGap(&gap);
  if (Failed(result)) return result;
  const std::uint64_t begin = output_.position();
  result = WriteFields(descriptor, record);
  if (Failed(result)) return result;
  const std::uint64_t end = output_.position();
  // Begin is taken behind the gap, so the size doesn't include it. With begin 14 and end 34 this
  // stores 20, or 34 if the flags ask for absolute ends.
  const std::uint64_t stored = flags_ & eBinaryAbsoluteRecordEnds ? end : end - begin;
  // Fill takes 32 bits; a larger number would be cut off silently and mislead whoever skips by it.
  if (stored > 0xFFFFFFFF) return eInvalidSize;
  output_.Fill(gap, static_cast<std::uint32_t>(stored));
  return result;
}

result_t BinaryWriter::StoreVector(const FieldLayer& field, const void* vector) {
  std::uint32_t count = 0;
  result_t result = field.elements->Size(vector, &count);
  if (Succeeded(result)) result = output_.WriteNumber(count);
  if (Failed(result)) return result;
  // Every element has the same layer, so it is worked out once before the loop.
  const FieldLayer element = field.Element();
  return StoreElements(field, vector, [&](const void* value) {
    const result_t plain =
        element.flags == 0 ? WritePlainValue(element.type, value) : eNotImplemented;
    return plain != eNotImplemented ? plain : StoreElement(element, value);
  });
}

result_t BinaryWriter::StoreCustomField(const FieldLayer& field, const void* value) {
  // Must be declared before the vector, which allocates from it and has to be destroyed first.
  ScratchMemory memory;
  vector_t<std::uint8_t> bytes{Allocator(&memory)};
  const IExtendedFieldCodec* const extended = field.extended_codec();
  const result_t result =
      extended ? extended->StoreBinary(serializer().GetServiceLocator(), value, &bytes)
               : field.codec->StoreBinary(value, &bytes);
  // No length goes in front, so only the codec can tell where its bytes end.
  return Failed(result) ? result : output_.Write(bytes.data(), bytes.size());
}

void BinaryWriter::OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                                result_t result) {
  // The position is where the output stands at the failure, which may be behind a part of the
  // field that was already written.
  errors_.Add(result, output_.position(), descriptor, field, index());
}

}  // namespace oxu
