#include "mime_parser/tnef/tnef_writer.h"

#include <algorithm>
#include <limits>

#include <oxu/runtime/value/byte_order.h>

#include "mime_parser/streams/string_io.h"
#include "mime_parser/tnef/rtf_compressor.h"

namespace mime {
namespace {

constexpr int kChecksumSize = 2;

class SummingSink final : public Encoding::ByteSink {
 public:
  explicit SummingSink(ByteSink& target) : target_(target) {}

  void write(std::string_view bytes) override {
    for (const unsigned char byte : bytes) sum_ += byte;
    target_.write(bytes);
  }
  // Writes the checksum.
  void finish() override { target_.write(oxu::ToLittleEndian(sum_, kChecksumSize)); }

 private:
  ByteSink& target_;
  std::uint32_t sum_ = 0;
};

std::string LengthField(std::uint64_t length) {
  if (length > std::numeric_limits<std::uint32_t>::max()) {
    oxu::ThrowCheckResultFailed(oxu::eOutOfSpace);
  }
  return oxu::ToLittleEndian(static_cast<std::uint32_t>(length));
}

Slice StoredForm(Attachment::DataMode mode, const Slice& data) {
  if (mode == Attachment::DataMode::kPlain) return data;
  const bool compress = mode == Attachment::DataMode::kCompressedRtf;
  return Slice::Whole(oxu::MakeObject<StringIo>(EncodeRtf(data.toString(), compress, 4)));
}

Attachment MovedTo(std::uint64_t start, const Attachment& old) {
  const auto move = [&](std::uint64_t& offset) { offset = offset - old.start + start; };
  Attachment moved{start, old.end, old.location, old.dataMode, {}, old.fileName, old.displayName};
  move(moved.end);
  if (moved.location) {
    move(moved.location->attrDataOffset);
    move(moved.location->valueOffset);
    if (moved.location->inMapiBlock()) move(moved.location->valueLengthFieldOffset);
  }
  return moved;
}

}  // namespace

void TnefWriter::remove(const Attachment& attachment) {
  copyUpTo(attachment.start);
  taken_ = attachment.end;
}

Attachment TnefWriter::keep(const Attachment& attachment) {
  copyUpTo(attachment.start);
  return MovedTo(writer_.position(), attachment);
}

Attachment TnefWriter::replaceData(const Attachment& attachment, const Slice& data) {
  Attachment changed = keep(attachment);
  const AttachmentLocation& old = *attachment.location;
  copyUpTo(old.lengthFieldOffset());
  changed.location = writeAttribute(old, StoredForm(attachment.dataMode, data));
  taken_ = std::min(old.attrEnd() + kChecksumSize, attachment.end);  // the stream may be cut short
  copyUpTo(attachment.end);
  changed.end = writer_.position();
  return changed;
}

Slice TnefWriter::finish() {
  copyUpTo(stream_.size);
  return {out_, 0, writer_.position()};
}

void TnefWriter::copyUpTo(std::uint64_t offset) {
  stream_.between(taken_, offset).copyTo(writer_);
  taken_ = offset;
}

// From its length field on.
AttachmentLocation TnefWriter::writeAttribute(const AttachmentLocation& old, const Slice& value) {
  const bool mapi = old.inMapiBlock();
  const std::uint64_t before = old.valueOffset - old.attrDataOffset;
  const std::uint64_t padding = mapi ? Padded(value.size) - value.size : 0;
  const Slice after = stream_.between(
      std::min(old.valueOffset + Padded(old.valueLength), old.attrEnd()), old.attrEnd());

  AttachmentLocation now;
  now.attrLength = before + value.size + padding + after.size;
  writer_.write(LengthField(now.attrLength));
  now.attrDataOffset = writer_.position();
  now.valueOffset = now.attrDataOffset + before;
  now.valueLength = value.size;

  SummingSink data(writer_);
  if (mapi) {
    stream_.between(old.attrDataOffset, old.valueLengthFieldOffset).copyTo(data);
    now.valueLengthFieldOffset = writer_.position();
    const Slice interfaceId = stream_.between(old.valueLengthFieldOffset + 4, old.valueOffset);
    data.write(LengthField(interfaceId.size + value.size));
    interfaceId.copyTo(data);
  }
  value.copyTo(data);
  data.write(std::string(padding, '\0'));
  after.copyTo(data);
  data.finish();
  return now;
}

}  // namespace mime
