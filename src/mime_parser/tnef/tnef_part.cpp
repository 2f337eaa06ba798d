/*
 * Serves one attachment's data and names to callers. Plain data is a slice of the TNEF stream;
 * unpacked rich text has no such slice and gets a StringIo of its own. Writes go to data_ and mark
 * the part, and TnefMessage later builds the new stream and calls moveTo with the new place.
 */
#include "mime_parser/tnef/tnef_part.h"

#include "mime_parser/streams/string_io.h"

namespace mime {
namespace {

Slice PlainData(const Slice& stream, const Attachment& attachment) {
  // Without a location all offsets are 0, which gives an empty slice at the start of the stream.
  const AttachmentLocation location = attachment.location.value_or(AttachmentLocation());
  // valueOffset counts from the stream's start, not the IO's: a stream at 1000 with a value at 60
  // gives 1060.
  return {stream.io, stream.offset + location.valueOffset, location.valueLength};
}

Slice TakeData(const Slice& stream, Attachment& attachment) {
  if (attachment.dataMode == Attachment::DataMode::kPlain) return PlainData(stream, attachment);
  return Slice::Whole(oxu::MakeObject<StringIo>(std::move(attachment.rtfBytes)));
}

}  // namespace

// data_ is made from the member attachment_, not from the parameter, which has been moved from by
// then; so attachment_ must stay declared before data_.
TnefPart::TnefPart(const TreeContext& context, const Slice& stream, Attachment attachment)
    : tracer_(context.tracer),
      attachment_(std::move(attachment)),
      data_(TakeData(stream, attachment_), context.temporaries) {}

void TnefPart::moveTo(const Slice& stream, Attachment attachment) noexcept {
  attachment_ = std::move(attachment);
  // Rich text can't be read from the stream, so it stays where it is.
  if (attachment_.dataMode == Attachment::DataMode::kPlain) {
    data_.reset(PlainData(stream, attachment_));
  }
}

result_t TnefPart::WriteAt(std::uint64_t position, oxu::ByteRange* range) {
  if (!attachment_.location) return oxu::eNotSupported;
  modified_ = true;
  return data_.WriteAt(position, range);
}

result_t TnefPart::SetSize(std::uint64_t size) {
  // Without a place for data the size is 0 already, so setting it to 0 succeeds.
  if (!attachment_.location) return size == 0 ? oxu::sOk : oxu::eNotSupported;
  modified_ = true;
  return data_.SetSize(size);
}

result_t TnefPart::GetProperty(std::uint32_t id, oxu::variant_t* value) {
  if (!value) return oxu::eInvalidArgument;
  return PropertyAccess(tracer_, "TnefPart").get(id, [&] { return readProperty(id, *value); });
}

result_t TnefPart::readProperty(std::uint32_t id, oxu::variant_t& value) {
  switch (id) {
    case kPropertySize:
    case kPropertySize2:
      return Answer(value, SizeOf(*this));
    case kPropertyObjectType:
      return Answer(value, std::int32_t{3});
    case kPropertyName:
    case kPropertyName2:
    case kPropertyName3:
    case kPropertyFileName:
      return Answer(value, oxu::text::ToWideLossy(attachment_.fileName.text));
    case kPropertyDisplayName:
      return Answer(value, oxu::text::ToWideLossy(attachment_.displayName.text));
    case kPropertyOrigin:
      return Answer(value, kMimeParserOrigin);
    case kPropertyKind:
      return Answer<std::uint32_t>(value, kAttachment);
    case kPropertyFileNameCodePage:
    case kPropertyDisplayNameCodePage:
      return Answer(value, kWideCodePage);
    default:
      return oxu::ePropertyNotFound;
  }
}

}  // namespace mime
