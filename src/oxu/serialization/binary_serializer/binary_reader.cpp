/*
 * Restores records from a binary input: the inherited walk over the descriptors calls the
 * overrides here, and they take their bytes one after the other from the shared input_. The flags
 * decide what is expected there, such as a header, a stored end of a record or a terminator behind
 * a text. RestoreFields narrows the limit of the input to one record while its fields are read and
 * puts the outer limit back afterwards. ReadHeader has to run before the record is restored,
 * because it takes the header from the same input. Lengths and counts are compared with the bytes
 * left before room is made for them.
 */
#include "oxu/serialization/binary_serializer/binary_reader.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>
#include <utility>

#include <oxu/runtime/text/text_convert.h>
#include <oxu/serialization/field_codec.h>

#include "oxu/serialization/type_programs/value_reader.h"

namespace oxu {
namespace {

// Both forms of a wide text in a stream: UTF-8, and the varints that earlier versions wrote. A text
// that is more than ASCII is never valid in both.
struct VarintUnit {
  // Answers the number of bytes that the unit took. 0 means that no number could be read, which
  // DecodeTerminated takes as the sign that the text is not in this form.
  static std::size_t Decode(const char* at, const char* end, char32_t* unit) {
    BinaryInput input(
        {reinterpret_cast<const std::uint8_t*>(at), reinterpret_cast<const std::uint8_t*>(end)});
    char16_t read = 0;
    const std::size_t left = input.left();
    if (Failed(input.ReadNumber(&read))) return 0;
    *unit = read;
    return left - input.left();
  }
};

// Reads `count` units and the terminator behind them. Answers where that ends; null when the bytes
// are something else.
template <class Form>
const char* DecodeTerminated(const char* at, const char* end, std::size_t count, wstring_t& out) {
  // Drops what an attempt with the other form may have left in the text.
  out.clear();
  while (out.size() < count && at != end) {
    char32_t code_point = 0;
    const std::size_t length = Form::Decode(at, end, &code_point);
    if (length == 0) return nullptr;
    char16_t units[2];
    out.append(units, text::Utf16CharConverter::Encode(code_point, units));
    at += length;
  }
  // A code point above 0xFFFF adds two units and can overshoot: with a count of 1 the text then
  // has 2 units, and the comparison refuses it. The end is tested before the terminator is looked
  // at.
  return out.size() == count && at != end && *at == 0 ? at + 1 : nullptr;
}

// Into whatever type of that size the field has.
template <class Bits>
result_t ReadBits(BinaryInput& input, void* value) {
  Bits bits = 0;
  // Numbers of one or two bytes are stored in fixed width, wider ones as varints. The field is
  // touched only after a successful read, and copying the bits lets floats and times share this
  // way with the integers.
  const result_t result = sizeof(Bits) <= 2 ? input.ReadFixed(&bits) : input.ReadNumber(&bits);
  if (Succeeded(result)) std::memcpy(value, &bits, sizeof(bits));
  return result;
}

}  // namespace

WalkOptions BinaryReader::OptionsFor(std::uint32_t flags, std::size_t size) {
  // Without eBinaryWholeMessage the caller chooses whether restoring is strict, and the memory
  // limit keeps its default.
  if (!(flags & eBinaryWholeMessage)) return {.strict = (flags & eBinaryStrictRestore) != 0};
  // A whole message is strict whatever eBinaryStrictRestore says. Its own size counts against the
  // memory that restoring may take, and the minimum keeps the subtraction from wrapping: an input
  // of kMostMessageMemory bytes or more leaves 0.
  return {.strict = true,
          .most_memory = kMostMessageMemory - std::min<std::size_t>(size, kMostMessageMemory)};
}

result_t BinaryReader::ReadHeader(std::uint32_t* version) {
  *version = 0;
  // Both flags mean that no header is there, so nothing is read and the version stays 0.
  if (flags_ & (eBinaryNoHeader | eBinaryStreamFormat)) return sOk;
  std::uint16_t stored_version = 0;
  std::uint16_t stored_flags = 0;
  result_t result = input_.ReadFixed(&stored_version);
  if (Succeeded(result)) result = input_.ReadFixed(&stored_flags);
  if (Failed(result)) return result;
  *version = stored_version;
  // Only the low 16 bits of the flags are stored in a header. If they are 0 here, a header with
  // any flags is accepted: 0x10000 expects nothing, 0x10002 expects 2.
  const auto expected = static_cast<std::uint16_t>(flags_);
  return expected != 0 && expected != stored_flags ? eInvalidSignature : sOk;
}

result_t BinaryReader::RestoreValue(const FieldLayer&, variant_t& value) {
  result_t result = sOk;
  value.Visit([&]<class T>(T& typed) {
    // bool counts as an integral type too, but goes to its own Read, which turns any byte other
    // than 0 into true.
    if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
      result = sizeof(T) <= 2 ? input_.ReadFixed(&typed) : input_.ReadNumber(&typed);
    } else if constexpr (requires { Read(typed); }) {
      result = Read(typed);
    }
  });
  return result;
}

// `value` has to point to an object of the given type. For other types the answer is
// eNotImplemented and no byte has been taken, so RestoreVector can still try another way.
result_t BinaryReader::RestorePlainValue(std::uint32_t type, void* value) {
  switch (type) {
    case kTypeBool:
      return Read(*static_cast<bool*>(value));
    case kTypeInt8:
      return ReadBits<std::uint8_t>(input_, value);
    case kTypeInt16:
      return ReadBits<std::uint16_t>(input_, value);
    case kTypeInt32:
    case kTypeFloat:
      return ReadBits<std::uint32_t>(input_, value);
    case kTypeInt64:
    case kTypeDouble:
    case kTypeDateTime:
      return ReadBits<std::uint64_t>(input_, value);
    case kTypeString:
      return Read(*static_cast<string_t*>(value));
    case kTypeWideString:
      return Read(*static_cast<wstring_t*>(value));
  }
  return eNotImplemented;
}

result_t BinaryReader::Read(bool& value) {
  std::uint8_t byte = 0;
  const result_t result = input_.ReadFixed(&byte);
  if (Succeeded(result)) value = byte != 0;
  return result;
}

result_t BinaryReader::Read(double& value) {
  std::uint64_t bits = 0;
  const result_t result = input_.ReadNumber(&bits);
  if (Succeeded(result)) value = std::bit_cast<double>(bits);
  return result;
}

result_t BinaryReader::Read(datetime_t& value) { return input_.ReadNumber(&value.ticks); }

// For that many characters or bytes.
template <class Container>
result_t BinaryReader::TakeRoom(const Container& value, std::size_t count) {
  // Only a container that has to grow is charged. A wide text with room for 7 units that is to
  // take 100 asks for 200 bytes, one with room for 100 asks for none.
  return count > value.capacity() ? TakeMemory(count * sizeof(*value.data())) : sOk;
}

result_t BinaryReader::Read(string_t& value) {
  std::uint32_t size = 0;
  result_t result = input_.ReadNumber(&size);
  if (Failed(result)) return result;
  // This is not eOutOfSpace, which IsEndOfRecord could take for the regular end of a shorter
  // record.
  if (size > input_.left()) return eUnspecified;
  result = TakeRoom(value, size);
  if (Failed(result)) return result;
  // In the stream format the size includes the terminator: a stored 4 gives a text of 3
  // characters, while all 4 bytes are skipped. An empty text has no terminator, and without this
  // test its length would wrap below 0.
  const bool is_terminated = (flags_ & eBinaryStreamFormat) && size != 0;
  const string_view_t text(reinterpret_cast<const char*>(input_.at()), size - is_terminated);
  if (!value.try_assign(text)) return eOutOfMemory;
  input_.Skip(size);
  return sOk;
}

result_t BinaryReader::Read(wstring_t& value) {
  std::uint32_t count = 0;
  result_t result = input_.ReadNumber(&count);
  if (Failed(result)) return result;
  if ((flags_ & eBinaryStreamFormat) && count != 0) return ReadTerminated(count, value);
  // A unit takes at least one byte, so a count above the bytes left cannot be met. The test comes
  // before the text is resized to that count.
  if (count > input_.left()) return eUnspecified;
  result = TakeRoom(value, count);
  if (Failed(result)) return result;
  value.resize_uninitialized(count);
  for (char16_t& unit : value) {
    result = input_.ReadNumber(&unit);
    if (Failed(result)) {
      // The units behind the failed one have not been set yet, so the text must not keep its new
      // size.
      value.clear();
      return eUnspecified;
    }
  }
  return sOk;
}

result_t BinaryReader::ReadTerminated(std::uint32_t size, wstring_t& value) {
  // The stored size is that of the text in 16-bit units: 8 stands for 3 units and the terminator.
  // A size of 1 gives a count of 0 and is refused.
  const std::size_t count = size / 2;  // with the terminator
  if (count == 0 || count > input_.left()) return eUnspecified;
  if (const result_t result = TakeRoom(value, 2 * count); Failed(result)) return result;
  const auto* const first = reinterpret_cast<const char*>(input_.at());
  const char* const last = first + input_.left();
  // UTF-8 is tried first, then the varints from the same starting point. Units below 0x80 are the
  // same single byte in both, so for plain ASCII the first attempt is enough.
  const char* end = DecodeTerminated<text::Utf8CharConverter>(first, last, count - 1, value);
  if (!end) end = DecodeTerminated<VarintUnit>(first, last, count - 1, value);
  if (!end) {
    value.clear();
    return eUnspecified;
  }
  // The input moves by the bytes that the form really took, which the stored size does not tell.
  input_.Skip(static_cast<std::size_t>(end - first));
  return sOk;
}

result_t BinaryReader::Read(vector_t<std::uint8_t>& value) {
  std::uint32_t size = 0;
  result_t result = input_.ReadNumber(&size);
  if (Failed(result)) return result;
  // Unlike the texts, a run of bytes that is too long answers eOutOfSpace, the result that
  // IsEndOfRecord looks for.
  if (size > input_.left()) return eOutOfSpace;
  result = TakeRoom(value, size);
  if (Failed(result)) return result;
  value.resize_uninitialized(size);
  std::copy_n(input_.at(), size, value.data());
  input_.Skip(size);
  return sOk;
}

// Into the room that the range spans, which is then shortened to what was read.
result_t BinaryReader::Read(byte_range_t& value) {
  std::uint32_t size = 0;
  const result_t result = input_.ReadNumber(&size);
  if (Failed(result)) return result;
  if (size > input_.left()) return eOutOfSpace;
  // A range without room of its own is pointed at the bytes of the input instead of being filled.
  // It is valid only as long as those bytes are.
  if ((flags_ & eBinaryMayReference) && !value.data()) {
    value = input_.rest().first(size);
    input_.Skip(size);
    return sOk;
  }
  if (size > value.size()) return eBufferTooSmall;
  // The memory behind the range has to be writable although its type says const. With room for 16
  // bytes and 5 stored, the range ends up 5 long.
  std::copy_n(input_.at(), size, const_cast<std::uint8_t*>(value.data()));
  value = value.first(size);
  input_.Skip(size);
  return sOk;
}

result_t BinaryReader::RestoreText(const FieldLayer&) { return eNotSupported; }

result_t BinaryReader::RestoreFloat(const FieldLayer&, float& value) {
  std::uint32_t bits = 0;
  const result_t result = input_.ReadNumber(&bits);
  if (Succeeded(result)) value = std::bit_cast<float>(bits);
  return result;
}

result_t BinaryReader::RestoreAnyValue(const FieldLayer&, types::any_t& value) {
  InputSource source(input_);
  return ValueReader(source, serializer().tracer(), nullptr).Read(value.node(), value.data());
}

result_t BinaryReader::RestoreRecord(const FieldLayer&, RecordPlace& record, RecordForm form) {
  // A reference starts with a byte that tells whether there is a record, followed by its type id
  // if there is one. Other forms go straight on to the fields.
  if (form == RecordForm::kReference) {
    bool is_there = false;
    result_t result = Read(is_there);
    if (Failed(result)) return result;
    if (!is_there) {
      record.object = nullptr;
      return sOk;
    }
    serid_t serid = 0;
    result = input_.ReadNumber(&serid);
    if (Failed(result)) return result;
    // A descriptor that the place brings along is kept and has to match the stored id. Only
    // without one is the id looked up.
    if (!record.descriptor && serid != 0) record.descriptor = serializer().GetMetaInfo(serid);
    // Without a descriptor the record is passed over, so that the input stands behind it when the
    // caller gets the failure.
    if (!record.descriptor) return SkipFields();
    if (record.descriptor->serid != serid) return eNotMatched;
  }
  return RestoreOrMake(record, RecordLevel::kNested);
}

result_t BinaryReader::SkipRecord(const FieldLayer&, RecordForm form) {
  if (form == RecordForm::kReference) {
    bool is_there = false;
    serid_t serid = 0;
    result_t result = Read(is_there);
    // An absent record has neither an id nor fields, so there is nothing more to skip.
    if (Failed(result) || !is_there) return result;
    result = input_.ReadNumber(&serid);
    if (Failed(result)) return result;
  }
  return SkipFields();
}

// Only the size tells where the fields of an unknown record end.
result_t BinaryReader::SkipFields() {
  if (!HasRecordEnd(flags_, RecordLevel::kNested)) return eUnexpected;
  const std::uint8_t* end = nullptr;
  const result_t result = ReadRecordEnd(&end);
  if (Failed(result)) return result;
  input_.MoveTo(end);
  // The skip went well, but the answer still tells that nothing was restored.
  return eMetaInfoNotFound;
}

// Nothing tells where the value ends.
result_t BinaryReader::SkipAnyValue(const FieldLayer&) { return eUnexpected; }

result_t BinaryReader::ReadRecordEnd(const std::uint8_t** end) {
  std::uint32_t stored = 0;
  const result_t result = input_.ReadFixed(&stored);
  if (Failed(result)) return result;
  std::uint64_t size = stored;
  // An absolute end counts from the beginning of the input, a relative one from behind the four
  // bytes just read. If the position is now 12, an absolute 40 and a relative 28 mean the same
  // end. An absolute end before the position is refused, as the subtraction would wrap.
  if (flags_ & eBinaryAbsoluteRecordEnds) {
    if (stored < input_.position()) return eOutOfSpace;
    size -= input_.position();
  }
  if (size > input_.left()) return eOutOfSpace;
  *end = input_.at() + size;
  return sOk;
}

result_t BinaryReader::RestoreFields(const StructureDescriptor& descriptor, void* record,
                                     RecordLevel level) {
  // Nested records come through here again, so limit and is_exact_ are kept in locals and put back
  // on the way out. The early return below happens before either has been changed.
  const std::uint8_t* const outer_limit = input_.limit();
  const bool has_end = HasRecordEnd(flags_, level);
  if (has_end) {
    const std::uint8_t* end = nullptr;
    if (const result_t result = ReadRecordEnd(&end); Failed(result)) return result;
    input_.SetLimit(end);
  }
  // Within a whole message, a record without a stored end must contain all its fields, and nothing
  // behind them is skipped.
  const bool is_exact = !has_end && (flags_ & eBinaryWholeMessage);
  const bool outer_is_exact = std::exchange(is_exact_, is_exact);
  const result_t result = RecordReader::RestoreFields(descriptor, record, level);
  is_exact_ = outer_is_exact;
  // What is left are fields of a newer version.
  if (Succeeded(result) && !is_exact && !(flags_ & eBinaryNoRecordSizes)) {
    // A record without an end of its own still has the outer limit, so everything up to there is
    // passed over.
    input_.MoveTo(input_.limit());
  }
  input_.SetLimit(outer_limit);
  return result;
}

// The record was written by a version that had fewer fields.
bool BinaryReader::IsEndOfRecord(result_t result) const {
  // For an exact record, running out of bytes stays an error.
  return result == eOutOfSpace && !is_exact_;
}

result_t BinaryReader::RestoreVector(const FieldLayer& field, void* vector) {
  std::uint64_t stored_count = 0;
  const result_t result = input_.ReadNumber(&stored_count);
  if (Failed(result)) return result;
  const auto count = static_cast<std::uint32_t>(stored_count);
  // Refuses the count before RestoreElements makes room for that many elements.
  if (count > input_.left()) return eOutOfSpace;
  const FieldLayer element = field.Element();
  return RestoreElements(field, vector, count, [&](std::uint32_t, void* value) {
    // Elements without flags take the short way by their type. eNotImplemented comes back before
    // any byte is taken, so RestoreElement starts at the same place.
    const result_t plain =
        element.flags == 0 ? RestorePlainValue(element.type, value) : eNotImplemented;
    return plain != eNotImplemented ? plain : RestoreElement(element, value);
  });
}

// A codec that does not tell how much it took has the rest of the record to itself.
result_t BinaryReader::RestoreCustomField(const FieldLayer& field, void* value) {
  byte_range_t rest = input_.rest();
  const IExtendedFieldCodec* const extended = field.extended_codec();
  if (!extended) {
    // Such a codec gets its size in 32 bits, so a longer rest is cut to 0xFFFFFFFF.
    const auto size = static_cast<std::uint32_t>(std::min<std::size_t>(rest.size(), 0xFFFFFFFF));
    return field.codec->RestoreBinary(value, rest.data(), size);
  }
  const result_t result = extended->RestoreBinary(serializer().GetServiceLocator(), value, &rest);
  // The codec has moved the beginning of the range past what it took, and the input follows.
  if (Succeeded(result)) input_.MoveTo(rest.begin());
  return result;
}

void BinaryReader::OnFieldError(const StructureDescriptor& descriptor, const FieldEntry& field,
                                result_t result) {
  errors_.Add(result, input_.position(), descriptor, field, index());
}

}  // namespace oxu
