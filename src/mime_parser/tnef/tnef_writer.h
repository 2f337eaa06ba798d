// Makes a TNEF stream from an older one. Only the attributes whose data changed are written anew.
#pragma once

#include <cstdint>

#include "mime_parser/streams/content.h"
#include "mime_parser/tnef/attachment.h"

namespace mime {

// Is told of each attachment, in the order of the stream. `keep` and `replaceData` answer the
// attachment as it lies in the new stream, without its rtfBytes.
class TnefWriter {
 public:
  // `out` is empty.
  TnefWriter(Slice stream, ObjectPtr<IRandomAccessIO> out)
      : stream_(std::move(stream)), out_(std::move(out)), writer_(*out_, 0) {}

  void remove(const Attachment& attachment);
  Attachment keep(const Attachment& attachment);
  // REQUIRES: it has a location. Raises eOutOfSpace for more than a length field can hold.
  Attachment replaceData(const Attachment& attachment, const Slice& data);

  Slice finish();

 private:
  void copyUpTo(std::uint64_t offset);
  AttachmentLocation writeAttribute(const AttachmentLocation& old, const Slice& value);

  const Slice stream_;
  const ObjectPtr<IRandomAccessIO> out_;
  IoWriter writer_;
  std::uint64_t taken_ = 0;  // of the old stream
};

}  // namespace mime
