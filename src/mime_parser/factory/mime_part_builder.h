// Receives the body of one leaf, and decodes it to the end of the mail's temporary IO.
#pragma once

#include <optional>

#include "mime_parser/codecs/coding_stream.h"
#include "mime_parser/objects/mime_part.h"
#include "mime_parser/parser/chunk.h"

namespace mime {

class MimePartBuilder {
 public:
  // `entity` lacks its content. Nobody else writes to `store` while the builder lives.
  MimePartBuilder(Entity entity, ObjectPtr<IRandomAccessIO> source,
                  ObjectPtr<IRandomAccessIO> store);

  // The chunks follow each other in the source.
  void write(const Chunk& chunk) {
    if (received_ == 0) sourceOffset_ = chunk.offset;
    received_ += chunk.text.size();
    decoder_->write(chunk.text);
  }
  // The body turns out to be uuencoded. Too late once any of it was received.
  void switchToUuencode();

  // The line break at the end of what was received is also the one before the next delimiter.
  // REQUIRES: nothing is decoded.
  void shareLastLineBreak() { sharesLineBreak_ = true; }

  Entity finish();

 private:
  void startDecoder();

  Entity entity_;
  const ObjectPtr<IRandomAccessIO> source_;
  const ObjectPtr<IRandomAccessIO> store_;
  const std::uint64_t storeOffset_;
  std::optional<CodingStream> decoder_;
  std::uint64_t sourceOffset_ = 0;
  std::uint64_t received_ = 0;
  bool sharesLineBreak_ = false;
};

}  // namespace mime
