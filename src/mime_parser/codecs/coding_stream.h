// A codec in front of an IO object.
#pragma once

#include <memory>
#include <string>

#include "mime_parser/codecs/encoding.h"
#include "mime_parser/streams/stream_buffer.h"

namespace mime {

// Appends to the IO, which with the info must outlive it. Small writes are gathered into blocks.
class CodingStream final : public Encoding::ByteSink {
 public:
  enum Direction { kDecode, kEncode };

  CodingStream(Direction direction, IRandomAccessIO& io, TransferEncoding::Kind kind,
               EncodingInfo& info);

  void write(std::string_view bytes) override {
    block_ += bytes;
    if (block_.size() >= kGatherSize) passOn();
  }
  void finish() override;

 private:
  static constexpr std::size_t kGatherSize = 7 << 10;  // input and output stay in the first cache

  void passOn();

  IoWriter writer_;
  std::unique_ptr<Encoding::ByteSink> codec_;
  std::string block_;
};

}  // namespace mime
