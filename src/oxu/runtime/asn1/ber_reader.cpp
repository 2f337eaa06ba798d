/*
 * Walks BER items header by header and turns the content of a universal item into a variant.
 * ReadBerTag and ReadBerLength parse a header and move a shared position behind it; for an
 * indefinite length FindBerEnd scans ahead to the matching end-of-contents bytes. BerReader::Next
 * builds on them and sets its fields only after the whole header has proved valid. Decode then
 * picks a decoder by tag number. A reader holds pointers into the caller's data, which must
 * outlive it.
 */
#include "oxu/runtime/asn1/ber_reader.h"

#include <algorithm>
#include <limits>
#include <new>
#include <stdexcept>
#include <string_view>
#include <utility>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/format.h>
#include <oxu/runtime/text/text_convert.h>
#include <oxu/runtime/value/vector.h>

#include "oxu/runtime/asn1/ber_time.h"

namespace oxu {
namespace {

using ByteVector = vector_t<std::uint8_t>;

enum UniversalTag : std::uint32_t {
  kEndOfContents = 0,
  kBoolean = 1,
  kInteger = 2,
  kBitString = 3,
  kOctetString = 4,
  kNull = 5,
  kObjectIdentifier = 6,
  kEnumerated = 10,
  kUtf8String = 12,
  kNumericString = 18,
  kPrintableString = 19,
  kTeletexString = 20,
  kVideotexString = 21,
  kIa5String = 22,
  kUtcTime = 23,
  kGeneralizedTime = 24,
  kGraphicString = 25,
  kVisibleString = 26,
  kGeneralString = 27,
  kBmpString = 30,
};

constexpr std::uint8_t kIndefiniteLength = 0x80;

ByteVector ToVector(byte_range_t bytes) { return ByteVector(bytes.begin(), bytes.end()); }

std::string_view ToText(byte_range_t bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Two's complement, the highest byte first.
std::int64_t ToInteger(byte_range_t bytes) {
  // Starting from all ones for a set sign bit extends the sign: FF 7F gives -129, while 00 80
  // gives 128. The bytes must number from one to eight, which DecodeItem checks.
  auto value = static_cast<std::uint64_t>(bytes[0] & 0x80 ? -1 : 0);
  for (const std::uint8_t byte : bytes) value = value << 8 | byte;
  return static_cast<std::int64_t>(value);
}

// Swaps nibbles, then pairs, then single bits: 0x01 becomes 0x10, 0x40 and at last 0x80.
std::uint8_t ReverseBits(std::uint8_t byte) {
  byte = static_cast<std::uint8_t>(byte << 4 | byte >> 4);
  byte = static_cast<std::uint8_t>((byte & 0x33) << 2 | (byte & 0xCC) >> 2);
  return static_cast<std::uint8_t>((byte & 0x55) << 1 | (byte & 0xAA) >> 1);
}

result_t DecodeBitString(byte_range_t content, variant_t& value) {
  ByteVector bits;
  if (content.size() >= 2) {
    const std::uint8_t unused = content[0];
    if (unused >= 8) return eInvalidSize;
    bits = ToVector({content.begin() + 1, content.end()});
    std::transform(bits.begin(), bits.end(), bits.begin(), ReverseBits);
    // The unused bits are the lowest of the last byte in the data, so the highest after the
    // reversal. With three unused the mask is 0x1F, which clears whatever stood there.
    bits.back() &= static_cast<std::uint8_t>(0xFF >> unused);
  }
  value = std::move(bits);
  return sOk;
}

// A constructed one is made of primitive ones.
result_t DecodeOctetString(const BerReader& item, variant_t& value) {
  if (!item.constructed()) {
    value = ToVector(item.content());
    return sOk;
  }
  ByteVector bytes;
  BerReader segment(item.content());
  result_t found = segment.Next();
  for (; found == sOk; found = segment.NextSibling()) {
    if (segment.tag_class() != kBerUniversal || segment.constructed()) return eNotSupported;
    // Content of indefinite length includes its end-of-contents bytes, so they turn up here as an
    // item. With a definite length the loop ends on eNotFound instead.
    if (segment.tag_number() == kEndOfContents) break;
    if (segment.tag_number() != kOctetString) return eNotSupported;
    bytes.append(segment.content().begin(), segment.content().end());
  }
  if (Failed(found) && found != eNotFound) return found;
  value = std::move(bytes);
  return sOk;
}

// Each arc is a run of base-128 digits whose last byte has a clear top bit: 86 48 gives 6 * 128 +
// 72 = 840. The limit of four bytes, 28 bits, keeps the shift from losing any.
result_t DecodeObjectIdentifier(byte_range_t content, variant_t& value) {
  constexpr int kMostBytes = 4;
  string_t text;
  StringFormatter format(text);
  std::uint32_t arc = 0;
  int bytes = 0;
  for (const std::uint8_t byte : content) {
    if (++bytes > kMostBytes) return eNotSupported;
    arc = arc << 7 | (byte & 0x7F);
    if (byte & 0x80) continue;
    // The first number packs two arcs as 40 * first + second, with a first arc of at most 2. So
    // 0x2A, 42, gives 1.2 and 0x55, 85, gives 2.5.
    if (text.empty()) {
      const std::uint32_t first = std::min<std::uint32_t>(arc / 40, 2);
      format.WriteUnsigned(first, 10);
      arc -= first * 40;
    }
    format.WriteText(".", 1);
    format.WriteUnsigned(arc, 10);
    arc = 0;
    bytes = 0;
  }
  value = std::move(text);
  return sOk;
}

result_t DecodeUtf8String(byte_range_t content, variant_t& value) {
  wstring_t text;
  const result_t result =
      text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(ToText(content), text);
  if (Succeeded(result)) value = std::move(text);
  return result;
}

result_t DecodeBmpString(byte_range_t content, variant_t& value) {
  if (content.size() % 2 != 0) return eInvalidSize;
  wstring_t text;
  text.resize_uninitialized(content.size() / 2);
  for (std::size_t index = 0; index < text.size(); ++index) {
    text[index] = static_cast<char16_t>(content[2 * index] << 8 | content[2 * index + 1]);
  }
  value = std::move(text);
  return sOk;
}

result_t DecodeTime(byte_range_t content, BerTimeKind kind, variant_t& value) {
  datetime_t time;
  const result_t result = ParseBerTime(ToText(content), kind, time);
  if (Succeeded(result)) value = time;
  return result;
}

result_t DecodeItem(const BerReader& item, variant_t& value) {
  const byte_range_t content = item.content();
  switch (item.tag_number()) {
    case kBoolean:
      if (content.size() != 1) return eInvalidSize;
      value = content[0] != 0;
      return sOk;
    case kInteger:
    case kEnumerated:
      if (content.empty()) return eInvalidSize;
      // A number of nine bytes keeps them as they stand, even when the first is only a leading
      // zero.
      if (content.size() <= sizeof(std::int64_t)) {
        value = ToInteger(content);
      } else {
        value = ToVector(content);
      }
      return sOk;
    case kBitString:
      return item.constructed() ? eNotSupported : DecodeBitString(content, value);
    case kOctetString:
      return DecodeOctetString(item, value);
    case kNull:
      if (!content.empty()) return eInvalidSize;
      value = nullptr;
      return sOk;
    case kObjectIdentifier:
      return DecodeObjectIdentifier(content, value);
    case kUtf8String:
      return item.constructed() ? eNotImplemented : DecodeUtf8String(content, value);
    case kNumericString:
    case kPrintableString:
    case kTeletexString:
    case kVideotexString:
    case kIa5String:
    case kGraphicString:
    case kVisibleString:
    case kGeneralString:
      if (item.constructed()) return eNotImplemented;
      value = string_t(ToText(content));
      return sOk;
    case kUtcTime:
      return DecodeTime(content, BerTimeKind::kUtcTime, value);
    case kGeneralizedTime:
      return DecodeTime(content, BerTimeKind::kGeneralizedTime, value);
    case kBmpString:
      return item.constructed() ? eNotImplemented : DecodeBmpString(content, value);
    default:
      return eNotSupported;
  }
}

// The bytes that follow a first byte above 0x80. Content must follow them.
result_t ReadLongLength(std::uint32_t first, const std::uint8_t* end, const std::uint8_t*& position,
                        std::uint32_t& length) {
  const auto bytes = static_cast<std::ptrdiff_t>(first & 0x7F);
  // Four bytes fill the 32 bits of the length; a fifth would push the first one out. 82 01 F4
  // gives 1 * 256 + 244 = 500.
  if (bytes > 4) return eNotSupported;
  if (end - position <= bytes) return eBufferTooSmall;
  length = 0;
  for (std::ptrdiff_t index = 0; index < bytes; ++index) length = length << 8 | *position++;
  return sOk;
}

}  // namespace

result_t ReadBerTag(const std::uint8_t* end, const std::uint8_t*& position,
                    std::uint32_t& tag_class, std::uint32_t& number, bool& constructed) {
  constexpr std::uint8_t kNumberFollows = 31;
  if (position >= end) return eBufferTooSmall;
  const std::uint8_t first = *position++;
  tag_class = first >> 6;
  constructed = (first & 0x20) != 0;
  number = first & 0x1F;
  if (number != kNumberFollows) return sOk;

  number = 0;
  int bytes = 0;
  // The start value makes the loop read at least one byte. 7F 81 48 gives class 1 and the number 1
  // * 128 + 72 = 200.
  for (std::uint8_t byte = 0x80; byte & 0x80;) {
    if (position == end) return eBufferTooSmall;
    byte = *position++;
    number = number << 7 | (byte & 0x7F);
    // Capped at 5, the count can't overflow however long the number runs. Its bytes are all
    // consumed even so, which leaves the position at the length.
    bytes = std::min(bytes + 1, 5);
  }
  if (bytes > 4) number = 0;
  return sOk;
}

// A definite length isn't compared with the data that is left; the caller must do that, as Next
// does.
result_t ReadBerLength(const std::uint8_t* item, const std::uint8_t* end,
                       const std::uint8_t*& position, std::uint32_t& length) {
  if (position >= end) return eBufferTooSmall;
  const std::uint8_t first = *position++;
  if (first < 0x80) {
    length = first;
    return sOk;
  }
  if (first == kIndefiniteLength) {
    if (position == end) return eUnexpected;
    std::size_t size;
    // The scan starts again at the tag, so the header is taken off its size below. For 30 80 05 00
    // 00 00 the size is 6 and the length 4, end-of-contents bytes included.
    if (const result_t result = FindBerEnd(item, end, size); Failed(result)) return result;
    const auto content = static_cast<std::size_t>(item + size - position);
    if (content > std::numeric_limits<std::uint32_t>::max()) return eInvalidSize;
    length = static_cast<std::uint32_t>(content);
    return sOk;
  }
  return ReadLongLength(first, end, position, length);
}

// Counts the open indefinite items instead of recursing. An item of definite length is skipped
// whole, without a look inside; if it is the outermost one, the loop ends after one round with its
// size. All failures come out as eUnexpected.
result_t FindBerEnd(const std::uint8_t* item, const std::uint8_t* end, std::size_t& size) {
  const std::uint8_t* position = item;
  std::size_t open = 0;
  do {
    std::uint32_t tag_class, number, length;
    bool constructed;
    if (Failed(ReadBerTag(end, position, tag_class, number, constructed)) || position == end) {
      return eUnexpected;
    }
    length = *position++;
    if (length == kIndefiniteLength) {
      ++open;
    } else if (length == 0 && open != 0 && tag_class == kBerUniversal && number == kEndOfContents) {
      --open;
    } else {
      if (length > 0x80 && Failed(ReadLongLength(length, end, position, length))) {
        return eUnexpected;
      }
      if (length > static_cast<std::size_t>(end - position)) return eUnexpected;
      position += length;
    }
  } while (open != 0);
  size = static_cast<std::size_t>(position - item);
  return sOk;
}

// Follows the order of the data: into the content of the current item first, then on to what
// stands behind it. It doesn't ask whether the item is constructed, so primitive content would be
// read as headers; NextSibling steps over it.
result_t BerReader::Next() {
  if (cursor_ >= end_) return eNotFound;
  const std::uint8_t* position = cursor_;
  std::uint32_t tag_class, number, length;
  bool constructed;
  result_t result = ReadBerTag(end_, position, tag_class, number, constructed);
  if (Succeeded(result)) result = ReadBerLength(cursor_, end_, position, length);
  if (Failed(result)) return result;
  // Keeps content_end_ within the data, which content() and NextSibling rely on.
  if (length > static_cast<std::size_t>(end_ - position)) return eInvalidSize;

  item_ = cursor_;
  cursor_ = position;
  content_end_ = position + length;
  tag_class_ = tag_class;
  tag_number_ = number;
  constructed_ = constructed;
  length_ = length;
  return sOk;
}

result_t BerReader::NextSibling() {
  if (!begin_) return eInvalidState;
  // The constructor sets item_ to the end, so this holds until Next has succeeded once.
  if (item_ >= end_) return eNotReady;
  // The cursor moves in a copy, so a failure doesn't lose the place in the current item.
  BerReader next = *this;
  next.cursor_ = content_end_;
  const result_t result = next.Next();
  if (Succeeded(result)) *this = next;
  return result;
}

result_t BerReader::Enter(BerReader& child) const {
  if (!HasItem()) return eInvalidState;
  BerReader inner(content());
  // Content that can't be read gives the same empty reader and sOk as no content. In an item of
  // indefinite length the child also meets the end-of-contents bytes, as an item with tag number
  // 0.
  child = Succeeded(inner.Next()) ? inner : BerReader();
  return sOk;
}

result_t BerReader::Decode(variant_t& value) const {
  if (!HasItem()) return eInvalidState;
  if (tag_class_ != kBerUniversal) return eNotSupported;
  // The decoders allocate, and what that throws becomes a result code here. They assign the value
  // as their last step, so a failure on the way leaves it unchanged.
  try {
    return DecodeItem(*this, value);
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  } catch (const std::length_error&) {
    return eInvalidSize;
  }
}

}  // namespace oxu
