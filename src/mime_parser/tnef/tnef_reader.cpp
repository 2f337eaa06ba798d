/*
 * Walks the attributes of a TNEF stream and records where each attachment's data lies and what it
 * is called. read() checks the header and then calls readAttribute until the stream is used up; a
 * rendering attribute or the message's properties start a new entry, and attachment attributes
 * after it fill that entry in. The steps share position_, attrData_ and limit_: takeBytes and skip
 * move position_ and refuse to pass limit_. Unfit data raises TnefFault, which ends just the
 * current MAPI block if it occurs in one and otherwise the whole reading, while IO failures always
 * end it.
 */
#include "mime_parser/tnef/tnef_reader.h"

#include <algorithm>

#include <oxu/runtime/text/text_convert.h>
#include <oxu/runtime/value/byte_order.h>

#include "mime_parser/tnef/rtf_compressor.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/code_page/code_page.h"

namespace mime {
namespace {

constexpr std::uint32_t kTnefSignature = 0x223E9F78;
constexpr std::uint64_t kStreamHeaderSize = 40;
constexpr std::uint64_t kAttributeHeadSize = 9;

enum Level : std::uint32_t { kMessageLevel = 1, kAttachmentLevel = 2 };

enum AttributeId : std::uint32_t {
  kAttachTitle = 0x00018010,
  kAttachData = 0x0006800F,
  kAttachRendering = 0x00069002,  // begins an attachment
  kMessageProperties = 0x00069003,
  kAttachProperties = 0x00069005,
};

enum MapiType : std::uint32_t {
  kMapiObject = 0x000D,  // begins with an interface id
  kMapiString8 = 0x001E,
  kMapiUnicode = 0x001F,
  kMapiBinary = 0x0102,
  kMapiMultiple = 0x1000,
};

// The id of a property, and its type.
enum MapiTag : std::uint32_t {
  kRtfBody = 0x10090102,
  kDataObject = 0x3701000D,
  kDataBinary = 0x37010102,
};

struct NameProperty {
  std::uint32_t tag;
  RankedName Attachment::*name;
  unsigned priority;
};

constexpr unsigned kTitlePriority = 1;
// For the same id the wide type outranks the 8-bit one (4 over 2 for 0x3704), so the choice
// between them doesn't depend on their order in the stream. The title ranks below all of these and
// is left only if none gives a name.
constexpr NameProperty kNameProperties[] = {
    {0x3704001E, &Attachment::fileName, 2},    {0x3707001E, &Attachment::fileName, 3},
    {0x3704001F, &Attachment::fileName, 4},    {0x3707001F, &Attachment::fileName, 5},
    {0x3001001E, &Attachment::displayName, 3}, {0x3001001F, &Attachment::displayName, 5},
};

constexpr std::uint64_t kGuidSize = 16;

// With its padding; 0 for a type that has no fixed size.
std::uint64_t FixedSizeOf(std::uint32_t type) {
  switch (type) {
    case 0x0002:
    case 0x0003:
    case 0x0004:
    case 0x000B:
      return 4;
    case 0x0005:
    case 0x0006:
    case 0x0007:
    case 0x0014:
    case 0x0040:
      return 8;
    case 0x0048:
      return kGuidSize;
    default:
      return 0;
  }
}

// The stream is not as it should be. Failures of the IO are never one of these.
struct TnefFault {
  result_t code;
};

class TnefReader {
 public:
  TnefReader(const Slice& stream, oxu::TracerRef tracer) : stream_(stream), tracer_(tracer) {}

  std::vector<Attachment> read() && {
    if (stream_.size < kStreamHeaderSize) throw TnefFault{oxu::eInvalidSize};
    limit_ = stream_.size;
    const std::string header = takeBytes(kStreamHeaderSize);
    if (oxu::FromLittleEndian(header.substr(0, 4)) != kTnefSignature) {
      throw TnefFault{oxu::eInvalidSignature};
    }
    codePage_ = oxu::FromLittleEndian(header.substr(30, 4));
    while (position_ + kAttributeHeadSize < stream_.size) readAttribute();

    for (const Attachment& found : attachments_) {
      const std::string_view display = found.displayName.text, file = found.fileName.text;
      oxu::Trace(tracer_, oxu::kTraceInfo)
          << "TNEF parser: Found attachment " << (display.empty() ? "(unnamed)" : display)
          << ", file " << (file.empty() ? "(no file)" : file);
    }
    return std::move(attachments_);
  }

 private:
  // Relies on read() having left more than a head's length, nine bytes, in the stream; a shorter
  // tail is ignored.
  void readAttribute() {
    const std::uint64_t start = position_;
    limit_ = stream_.size;
    const std::uint32_t level = takeNumber(1);
    const std::uint32_t id = takeNumber();
    const std::uint64_t length = takeNumber();
    attrData_ = position_;
    // A last attribute that claims more than the stream holds is cut off at the stream's end.
    limit_ = std::min(position_ + length, stream_.size);

    if (level == kMessageLevel && id == kMessageProperties) {
      beginAttachment(start);
      readMapiBlock("TNEF parser: failed to read MAPIProps");
    } else if (level == kAttachmentLevel && id == kAttachRendering) {
      beginAttachment(start);
    } else if (level == kAttachmentLevel) {
      if (attachments_.empty()) throw TnefFault{oxu::eInvalidArgument};
      readAttachmentAttribute(id);
    }
    // Goes by the stated length and the two checksum bytes, not by what was consumed, so a block
    // given up halfway doesn't disturb the next attribute. It may land beyond the stream, which
    // ends the loop in read().
    position_ = attrData_ + length + 2;
  }

  void beginAttachment(std::uint64_t start) {
    if (!attachments_.empty()) current().end = start;
    attachments_.emplace_back().start = start;
    // Holds until another entry begins and cuts it short.
    current().end = stream_.size;
  }

  void readAttachmentAttribute(std::uint32_t id) {
    if (id == kAttachProperties) {
      readMapiBlock("TNEF parser: failed to read attachment properties");
    } else if (id == kAttachTitle) {
      // Outside readMapiBlock, so a title that can't be decoded ends the whole reading.
      const std::string title = decodeString8(takeBytes(limit_ - position_));
      current().fileName.offer(title, kTitlePriority);
      current().displayName.offer(title, kTitlePriority);
    } else if (id == kAttachData) {
      setData(position_, limit_ - position_, 0);
    }
  }

  void readMapiBlock(const char* failure) {
    try {
      for (std::uint32_t count = takeNumber(); count > 0; --count) readProperty();
      if (position_ != limit_) throw TnefFault{oxu::eInvalidSize};
    } catch (const TnefFault&) {
      // What was found before the fault is kept, and the properties after it are not read.
      oxu::Trace(tracer_, oxu::kTraceWarning) << failure;
    }
  }

  void readProperty() {
    const std::uint32_t tag = takeNumber();
    if (tag & 0x8000'0000) {  // a named property
      skip(kGuidSize);
      const bool byText = takeNumber() == 1;
      // A name of 5 bytes takes up 8; a property without one has a 4-byte number instead.
      skip(byText ? Padded(takeNumber()) : 4);
    }

    const std::uint32_t type = tag & 0xFFFF;
    const std::uint32_t element = type & ~kMapiMultiple;
    // Type 0x100B is kept out here and so is refused below. Of the rest, a multiple type has a
    // count first: 0x1014 with 3 values skips 8 * 3 = 24 bytes.
    if (const std::uint64_t size = FixedSizeOf(element); size != 0 && type != 0x100B) {
      skip(size * (type & kMapiMultiple ? takeNumber() : 1));
      return;
    }
    if (type != kMapiObject && element != kMapiString8 && element != kMapiUnicode &&
        element != kMapiBinary) {
      throw TnefFault{oxu::eInvalidType};
    }
    const std::uint32_t count = takeNumber();
    for (std::uint32_t index = 0; index < count; ++index) {
      const std::uint64_t lengthField = position_;
      const std::uint64_t length = takeNumber();
      // Ensures that the value lies inside the attribute before an offset to it is recorded.
      require(length);
      if (index == 0) readValue(tag, lengthField, length);
      // readValue may have moved position_, so it is set back to just after the length field
      // before the padded value is skipped.
      position_ = lengthField + 4;
      skip(Padded(length));
    }
  }

  void readValue(std::uint32_t tag, std::uint64_t lengthField, std::uint64_t length) {
    if (tag == kDataObject) {
      if (length < kGuidSize) throw TnefFault{oxu::eOutOfRange};
      // The data begins after the interface id: a length of 100 leaves 84 bytes, while the number
      // at lengthField still counts all 100.
      setData(position_ + kGuidSize, length - kGuidSize, lengthField);
    } else if (tag == kDataBinary || tag == kRtfBody) {
      // Must come before readRtf, since it resets dataMode, which readRtf then sets to a rich-text
      // mode. If that fails, the entry keeps the raw bytes of the stream as plain data.
      setData(position_, length, lengthField);
      if (tag == kRtfBody && length != 0) readRtf(takeBytes(length));
    }
    for (const NameProperty& property : kNameProperties) {
      if (property.tag != tag) continue;
      const std::string bytes = takeBytes(length);
      const bool wide = (tag & 0xFFFF) == kMapiUnicode;
      (current().*property.name)
          .offer(wide ? decodeUnicode(bytes) : decodeString8(bytes), property.priority);
    }
  }

  // The latest call wins, so a later data property replaces an earlier one, along with its
  // unpacked text.
  void setData(std::uint64_t offset, std::uint64_t length, std::uint64_t lengthField) {
    current().location =
        AttachmentLocation{attrData_, limit_ - attrData_, offset, length, lengthField};
    current().dataMode = Attachment::DataMode::kPlain;
    current().rtfBytes.clear();
  }

  void readRtf(const std::string& stream) {
    result_t result = CheckRtfHeader(stream);
    if (result == oxu::sFalse) {
      oxu::Trace(tracer_, oxu::kTraceInfo) << "TNEF parser: RTF uncompressed data detected";
      current().rtfBytes = stream.substr(kRtfHeaderSize);
      current().dataMode = Attachment::DataMode::kUncompressedRtf;
    } else if (result == oxu::sOk) {
      oxu::Trace(tracer_, oxu::kTraceInfo) << "TNEF parser: RTF compressed data detected";
      // DecompressRtf raises oxu::exception, which readMapiBlock doesn't catch; as a result code
      // it becomes a TnefFault below and costs only the rest of this block.
      result = oxu::Guarded(tracer_, "TNEF parser", [&] {
        current().rtfBytes = DecompressRtf(stream);
        current().dataMode = Attachment::DataMode::kCompressedRtf;
      });
    }
    if (oxu::Failed(result)) throw TnefFault{result};
  }

  // Both end at the first NUL.
  std::string decodeString8(const std::string& bytes) const {
    auto text = oxu::platform::CharsetToUtf8("CP" + std::to_string(codePage_), bytes.c_str());
    if (!text) throw TnefFault{oxu::eNotSupported};
    return std::move(*text);
  }
  static std::string decodeUnicode(std::string_view bytes) {
    if (bytes.size() % 2 != 0) throw TnefFault{oxu::eInvalidType};
    std::u16string wide;
    for (std::size_t at = 0; at < bytes.size(); at += 2) {
      wide += static_cast<char16_t>(oxu::FromLittleEndian(bytes.substr(at, 2)));
    }
    return std::string(oxu::text::ToUtf8Lossy(wide.c_str()));
  }

  Attachment& current() { return attachments_.back(); }

  void require(std::uint64_t count) const {
    // position_ never exceeds limit_, so the subtraction can't wrap.
    if (count > limit_ - position_) throw TnefFault{oxu::eOutOfRange};
  }
  void skip(std::uint64_t count) {
    require(count);
    position_ += count;
  }
  std::uint32_t takeNumber(int size = 4) { return oxu::FromLittleEndian(takeBytes(size)); }
  std::string takeBytes(std::uint64_t count) {
    skip(count);
    try {
      return stream_.between(position_ - count, position_).toString();
    } catch (const oxu::CheckResultFailedException& error) {
      oxu::Trace(tracer_, oxu::kTraceError)
          << "TNEF parser: IO SeekRead failed " << oxu::ResultCodeWithText{error.GetResultCode()};
      // Stays a CheckResultFailedException, so readMapiBlock doesn't take it for bad data.
      throw;
    }
  }

  // A reference: the slice must outlive the reader.
  const Slice& stream_;
  const oxu::TracerRef tracer_;
  std::uint32_t codePage_ = 0;
  std::uint64_t position_ = 0;
  std::uint64_t attrData_ = 0;
  std::uint64_t limit_ = 0;  // the end of the attribute's data, or of the stream if that is sooner
  std::vector<Attachment> attachments_;
};

}  // namespace

std::vector<Attachment> ReadTnef(const Slice& stream, oxu::TracerRef tracer) {
  try {
    return TnefReader(stream, tracer).read();
  } catch (const TnefFault& fault) {
    oxu::ThrowCheckResultFailed(fault.code);
  } catch (const oxu::CheckResultFailedException&) {
    // Caught ahead of std::exception so that a failed IO keeps its own result code.
    throw;
  } catch (const std::exception& error) {
    oxu::Trace(tracer, oxu::kTraceError) << "TNEF parser: Exception: " << error.what();
    oxu::ThrowCheckResultFailed(oxu::eUnspecified);
  }
}

}  // namespace mime
