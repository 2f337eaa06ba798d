#include "mime_parser/codecs/encoding.h"

#include <stdexcept>
#include <tuple>

#include "mime_parser/codecs/base64.h"
#include "mime_parser/codecs/binhex.h"
#include "mime_parser/codecs/quoted_printable.h"
#include "mime_parser/codecs/uuencode.h"

namespace Encoding {
namespace {

class Identity final : public Stage {
 public:
  using Stage::Stage;
  void write(std::string_view bytes) override { target_.write(bytes); }
};

// Two stages in a row.
template <class First, class Second>
class Pair final : public ByteSink {
 public:
  Pair(ByteSink& target, mime::EncodingInfo* info, std::uint32_t flags = 0)
      : second_(target, info, flags), first_(second_, info, flags) {}

  void write(std::string_view bytes) override { first_.write(bytes); }
  void finish() override {
    first_.finish();
    second_.finish();
  }

 private:
  Second second_;
  First first_;
};

template <class Encoder, class Decoder>
class EncodingOf final : public IEncoding {
 public:
  std::unique_ptr<ByteSink> createEncoder(ByteSink& target,
                                          mime::EncodingInfo* info) const override {
    return std::make_unique<Encoder>(target, info);
  }
  std::unique_ptr<ByteSink> createDecoder(ByteSink& target, mime::EncodingInfo* info,
                                          std::uint32_t flags) const override {
    return std::make_unique<Decoder>(target, info, flags);
  }
};

template <class Encoder, class Decoder>
using BinhexInside = EncodingOf<Pair<BinhexEncoder, Encoder>, Pair<Decoder, BinhexDecoder>>;

using NoneEncoding = EncodingOf<Identity, Identity>;
using Base64Encoding = EncodingOf<Base64Encoder, Base64Decoder>;
using QuotedPrintableEncoding = EncodingOf<QuotedPrintableEncoder, QuotedPrintableDecoder>;
using UuEncoding = EncodingOf<UuEncoder, UuDecoder>;
using BinhexEncoding = EncodingOf<BinhexEncoder, BinhexDecoder>;
using BinhexBase64Encoding = BinhexInside<Base64Encoder, Base64Decoder>;
using BinhexQuotedPrintableEncoding = BinhexInside<QuotedPrintableEncoder, QuotedPrintableDecoder>;
using BinhexUuEncoding = BinhexInside<UuEncoder, UuDecoder>;

template <class Kind>
const IEncoding& theOne() {
  static const Kind& encoding = *new Kind;  // mails may be read while the process ends
  return encoding;
}

}  // namespace

const IEncoding& EncFactory::create(mime::TransferEncoding::Kind kind) {
  static constexpr const IEncoding& (*kByKind[])() = {
      theOne<NoneEncoding>,
      theOne<Base64Encoding>,
      theOne<QuotedPrintableEncoding>,
      theOne<UuEncoding>,
      theOne<BinhexEncoding>,
      theOne<BinhexBase64Encoding>,
      theOne<BinhexQuotedPrintableEncoding>,
      theOne<BinhexUuEncoding>,
  };
  if (kind >= std::size(kByKind)) {
    throw std::logic_error("[Encoding::EncFactory::create] Unknown value");
  }
  return kByKind[kind]();
}

}  // namespace Encoding
