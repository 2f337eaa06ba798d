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
  entity_.content = {store_, storeOffset_, end.position() - storeOffset_};
  if (entity_.encodingInfo.lossy) {
    // A copy, since the source changes with every rebuild.
    entity_.original = Slice{store_, end.position(), received_};
    Slice{source_, sourceOffset_, received_}.copyTo(end);
  }
  return std::move(entity_);
}

}  // namespace mime
