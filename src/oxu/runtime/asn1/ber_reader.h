// Reading ASN.1 data in the basic and the distinguished encoding rules (ITU-T X.690).
//
//   BerReader reader(certificate);
//   for (result_t found = reader.Next(); found == sOk; found = reader.NextSibling()) {
//     variant_t value;
//     if (Succeeded(reader.Decode(value))) ...
//   }
//
// The data may come from anyone: nothing is read beyond its end, nesting takes no stack, and all
// failures are result codes.
#pragma once

#include <cstddef>
#include <cstdint>

#include <oxu/runtime/result.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/variant.h>

namespace oxu {

enum BerClass : std::uint32_t {
  kBerUniversal = 0,
  kBerApplication = 1,
  kBerContext = 2,
  kBerPrivate = 3,
};

// Reads a tag at `position` and moves that behind it; eBufferTooSmall when the data ends first. A
// number too large for four bytes reads as 0.
result_t ReadBerTag(const std::uint8_t* end, const std::uint8_t*& position,
                    std::uint32_t& tag_class, std::uint32_t& number, bool& constructed);

// Reads the length that stands at `position`, behind the tag of the item that begins at `item`, and
// moves `position` to the content. An indefinite length counts the end-of-contents bytes.
result_t ReadBerLength(const std::uint8_t* item, const std::uint8_t* end,
                       const std::uint8_t*& position, std::uint32_t& length);

// The size of an item of indefinite length, with its header and its end-of-contents bytes.
result_t FindBerEnd(const std::uint8_t* item, const std::uint8_t* end, std::size_t& size);

// Walks the items of one level, and opens those that hold others. After a failure it stands where
// it stood.
class BerReader {
 public:
  BerReader() = default;
  explicit BerReader(byte_range_t data)
      : begin_(data.begin()), end_(data.end()), cursor_(begin_), item_(end_), content_end_(end_) {}

  // Reads the header that comes next: the first item's, then that of what the current item holds.
  // eNotFound at the end.
  result_t Next();
  // Reads the header of the item that follows the current one.
  result_t NextSibling();

  // A reader of what the current item holds, standing on its first item; an empty one when there is
  // none.
  result_t Enter(BerReader& child) const;

  // The value of the current item, which must be of a universal type:
  //   BOOLEAN                    bool
  //   INTEGER, ENUMERATED        std::int64_t, or the bytes of one that doesn't fit
  //   BIT STRING                 bytes; the first bit is the lowest one of the first byte
  //   OCTET STRING               bytes
  //   NULL                       the null value
  //   OBJECT IDENTIFIER          string_t: 1.2.840.113549
  //   UTF8String, BMPString      wstring_t
  //   other strings              string_t
  //   UTCTime, GeneralizedTime   datetime_t; without a zone they are local
  // After a failure the variant is as it was.
  result_t Decode(variant_t& value) const;

  // Of the current item.
  std::uint32_t tag_class() const { return tag_class_; }
  std::uint32_t tag_number() const { return tag_number_; }
  bool constructed() const { return constructed_; }
  byte_range_t content() const { return {content_end_ - length_, content_end_}; }

 private:
  bool HasItem() const { return begin_ && item_ < end_; }

  const std::uint8_t* begin_ = nullptr;
  const std::uint8_t* end_ = nullptr;
  const std::uint8_t* cursor_ = nullptr;  // the next header, or the content of the current item
  const std::uint8_t* item_ = nullptr;    // the current item, or the end
  const std::uint8_t* content_end_ = nullptr;
  std::uint32_t tag_class_ = 0;
  std::uint32_t tag_number_ = 0;
  bool constructed_ = false;
  std::uint32_t length_ = 0;
};

}  // namespace oxu
