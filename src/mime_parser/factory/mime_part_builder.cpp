/*
 * Collects one leaf's body at the end of a store that the leaves share. The constructor remembers
 * where the store ends, the decoder appends from there, and finish() describes the new range as
 * the entity's content, with the original bytes where decoding can't give them back.
 */
#include "mime_parser/factory/mime_part_builder.h"

namespace mime {

MimePartBuilder::MimePartBuilder(Entity entity, ObjectPtr<IRandomAccessIO> source,
                                 ObjectPtr<IRandomAccessIO> store)
    : entity_(std::move(entity)),
      source_(std::move(source)),
      store_(std::move(store)),
      storeOffset_(SizeOf(*store_)) {
  startDecoder();
}

void MimePartBuilder::startDecoder() {
  decoder_.emplace(CodingStream::kDecode, *store_, entity_.encoding.kind, entity_.encodingInfo);
}

void MimePartBuilder::switchToUuencode() {
  if (received_ != 0) return;
  entity_.encoding = {TransferEncoding::kUuencode, true};
  startDecoder();
}

Entity MimePartBuilder::finish() {
  decoder_->finish();
  IoWriter end(*store_);
  // Measured after the decoder has flushed and before the original is copied behind it.
  entity_.content = {store_, storeOffset_, end.position() - storeOffset_};
  // An empty content is never encoded, but an empty file has a name.
  if (entity_.encodingInfo.lossy || (entity_.content.size == 0 && received_ != 0)) {
    // A copy, since the source changes with every rebuild.
    entity_.original = Slice{store_, end.position(), received_};
    Slice{source_, sourceOffset_, received_}.copyTo(end);
  } else if (sharesLineBreak_ && received_ >= entity_.lineBreak.size()) {
    // With "\r\n" and 102 bytes received, the original is the first 100, if the last two are that
    // line break.
    const std::uint64_t own = received_ - entity_.lineBreak.size();
    if (entity_.content.between(own, received_).toString() == entity_.lineBreak) {
      entity_.original = entity_.content.between(0, own);
    }
  }
  // Moves the entity out, so this can be called once.
  return std::move(entity_);
}

}  // namespace mime
