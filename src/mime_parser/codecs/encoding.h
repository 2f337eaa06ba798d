// The transfer encodings. A codec is a stage: bytes are pushed in, and go on to its target.
#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <memory>
#include <string>

#include "mime_parser/streams/byte_sink.h"

namespace mime {

struct TransferEncoding {
  enum Kind : std::uint32_t {
    kNone,
    kBase64,
    kQuotedPrintable,
    kUuencode,
    kBinhex,  // added to one of those above: BinHex inside it
    kBinhexBase64,
    kBinhexQuotedPrintable,
    kBinhexUuencode,
  };

  Kind kind = kNone;
  bool binary = true;
};

// What decoding a body found out, and encoding it again needs.
struct EncodingInfo {
  // BinHex. The encoder takes `fileSize` bytes, and drops the rest.
  std::uint64_t fileSize = 0;
  std::string fileName;
  std::array<char, 4> macType = {'T', 'E', 'X', 'T'};
  std::array<char, 4> macCreator = {'t', 't', 'x', 't'};
  std::array<char, 2> macFlags = {};

  // Uuencode. The lines have their line breaks.
  std::string uuBeginLine;
  std::string uuEndLine;
  std::uint64_t uuTrailerSize = 0;  // of what follows the end line

  // Quoted-printable.
  bool qpFlag = false;
  bool sawCrLf = false;
  bool sawExtraCr = false;
  bool sawBareLf = false;

  // The input held something that encoding the output would not bring back.
  bool lossy = false;
};

class BinhexFilesizeRequiredException : public std::exception {
 public:
  const char* what() const noexcept override { return "Filesize required for Binhex encoding"; }
};

}  // namespace mime

namespace Encoding {

enum DecoderFlags : std::uint32_t {
  keepCr = 0x01,  // quoted-printable: CR LF stays CR LF
  setQpFlag = 0x80,
  uuControlChars = 0x01,  // control characters are data, and not skipped
  uuSkipSpaces = 0x02,
  uuAnyLength = 0x04,  // the length character is not checked
};

// Target and info, which may be null, must outlive the stage. Finishing a stage does not finish its
// target. No decoder fails on data.
class IEncoding {
 public:
  virtual std::unique_ptr<ByteSink> createEncoder(ByteSink& target,
                                                  mime::EncodingInfo* info) const = 0;
  virtual std::unique_ptr<ByteSink> createDecoder(ByteSink& target, mime::EncodingInfo* info,
                                                  std::uint32_t flags) const = 0;
  virtual ~IEncoding() = default;
};

struct EncFactory {
  // Raises std::logic_error for an unknown kind.
  static const IEncoding& create(mime::TransferEncoding::Kind kind);
};

}  // namespace Encoding
