// What is known of one attachment of a TNEF stream (MS-OXTNEF).
//
// After its header the stream is a row of attributes: level (1 byte), id (4), length (4), data,
// checksum (2). An attachment's data is all of one attribute, or one value of a MAPI block in one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace mime {

constexpr std::uint64_t Padded(std::uint64_t size) { return (size + 3) / 4 * 4; }

// Offsets are from the start of the stream, and all that they describe lies inside it.
struct AttachmentLocation {
  bool inMapiBlock() const { return valueLengthFieldOffset != 0; }
  std::uint64_t lengthFieldOffset() const { return attrDataOffset - 4; }
  std::uint64_t attrEnd() const { return attrDataOffset + attrLength; }

  std::uint64_t attrDataOffset = 0;
  std::uint64_t attrLength = 0;
  std::uint64_t valueOffset = 0;
  std::uint64_t valueLength = 0;
  std::uint64_t valueLengthFieldOffset = 0;
};

// The stream may name an attachment in several ways.
struct RankedName {
  void offer(const std::string& name, unsigned rank) {
    if (!name.empty() && rank > priority) *this = {name, rank};
  }

  std::string text;  // UTF-8
  unsigned priority = 0;
};

// The properties of the message count as one more, whose data is the rich-text body.
struct Attachment {
  enum class DataMode { kPlain, kCompressedRtf, kUncompressedRtf };

  std::uint64_t start = 0;
  std::uint64_t end = 0;                       // the start of the next one, or the stream's end
  std::optional<AttachmentLocation> location;  // none: it has no data
  DataMode dataMode = DataMode::kPlain;
  std::string rtfBytes;  // the data, unless that is plain
  RankedName fileName;
  RankedName displayName;
};

}  // namespace mime
