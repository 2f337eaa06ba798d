#include "mime_parser/codecs/coding_stream.h"

namespace mime {
namespace {

std::uint32_t decoderFlagsFor(TransferEncoding::Kind kind) {
  switch (kind % TransferEncoding::kBinhex) {
    case TransferEncoding::kQuotedPrintable:
      return Encoding::keepCr | Encoding::setQpFlag;
    case TransferEncoding::kUuencode:
      return Encoding::uuControlChars;
    default:
      return 0;
  }
}

}  // namespace

CodingStream::CodingStream(Direction direction, IRandomAccessIO& io, TransferEncoding::Kind kind,
                           EncodingInfo& info)
    : writer_(io) {
  const Encoding::IEncoding& encoding = Encoding::EncFactory::create(kind);
  codec_ = direction == kEncode ? encoding.createEncoder(writer_, &info)
                                : encoding.createDecoder(writer_, &info, decoderFlagsFor(kind));
}

void CodingStream::finish() {
  passOn();
  codec_->finish();
}

void CodingStream::passOn() {
  codec_->write(block_);
  block_.clear();
}

}  // namespace mime
