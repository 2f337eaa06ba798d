// What IIOProperties tells of a mail and its parts. Values are wide strings unless a type is named;
// an id that an object lacks, or whose header field is missing, answers ePropertyNotFound.
//
// Header text that names no charset is taken as UTF-8. What doesn't fit its charset is told as
// U+FFFD, and stays so once the text is set.
//
// File names are the sender's: never use one as a path unchecked.
#pragma once

#include <cstdint>

namespace mime {

enum PartKind : std::uint32_t {
  kEmbeddedMessage = 0x6001,
  kBodyText = 0x6002,  // also the whole body of a mail without parts, whatever its type
  kAttachment = 0x6003,
};

// Ids with a number in their name read the same as the one without.
enum Property : std::uint32_t {
  // Of all objects.
  kPropertySize = 0x20400045,  // uint64
  kPropertySize2 = 0x20500045,
  kPropertyName = 0x20900040,  // a part's file name or type; a message's sender, subject and time
  kPropertyName2 = 0x20900041,
  kPropertyName3 = 0x20900044,
  kPropertyOrigin = 0x215000C0,  // uint32: kMimeParserOrigin
  kPropertyKind = 0x21600048,    // uint32: PartKind

  // Of messages and TNEF parts.
  kPropertyHasParts = 0x20601000,  // bool

  // Of messages.
  kPropertySignedOrEncrypted = 0x20601010,  // bool
  kPropertyFrom = 0x20901000,               // can be set
  kPropertyFrom2 = 0x20901001,              // can be set
  kPropertyFrom3 = 0x20901002,
  kPropertyFrom4 = 0x20901003,
  kPropertyTo = 0x20901004,  // can be set
  kPropertyTo2 = 0x20901005,
  kPropertyCc = 0x20901006,  // can be set
  kPropertyCc2 = 0x20901007,
  kPropertyMessageId = 0x2090100A,
  kPropertyAllHeaders = 0x2090100B,
  kPropertyMimeVersion = 0x2090100C,
  kPropertyReturnPath = 0x2090100D,  // can be set
  kPropertySubject = 0x20A01008,     // can be set
  // Can only be set: "Name: value" adds that field, any other text answers eExceptionWithoutResult.
  kPropertyNewHeader = 0x20901033,

  // Of parts. The texts can be set. The body of a message that is no multipart has no fields.
  kPropertyObjectType = 0x2040004E,  // int32: 1 for a TNEF part, else 3
  kPropertyContentType = 0x20901020,
  kPropertyTransferEncoding = 0x20901021,  // setting it does not change how the part is encoded
  kPropertyFileName = 0x20901022,          // set only on attachments
  kPropertyContentId = 0x20901024,
  kPropertyDescription = 0x20901025,
  kPropertyCharset = 0x20901026,

  // Of attachments inside TNEF, which have kPropertyFileName too. None can be set.
  kPropertyDisplayName = 0x20901023,
  kPropertyFileNameCodePage = 0x21B01022,     // uint32: kWideCodePage
  kPropertyDisplayNameCodePage = 0x21B01023,  // the same
};

inline constexpr std::uint32_t kMimeParserOrigin = 0xBD77;
inline constexpr std::uint32_t kWideCodePage = 0xFFFFFFF2;

}  // namespace mime
