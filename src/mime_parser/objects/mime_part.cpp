/*
 * Gives access to one leaf of a mail and writes it back. Reads and writes of bytes go to the
 * decoded content, properties are worked out from the header fields, and Write puts both together
 * again. A body whose original bytes were kept is copied as it came until its content changes, and
 * only then encoded anew. Property calls pass through PropertyAccess, which turns a
 * NotFoundException from a helper into a result code.
 */
#include "mime_parser/objects/mime_part.h"

#include "mime_parser/codecs/coding_stream.h"
#include "mime_parser/headers/header_access.h"
#include "mime_parser/objects/mime_message_enumerator.h"

namespace mime {
namespace {

constexpr std::string_view kType = "Content-Type";
constexpr std::string_view kDisposition = "Content-Disposition";

// Properties that are just the value of one field. Reading and writing both turn to this table
// after the ids that need more than that.
constexpr HeaderProperty kPartHeaders[] = {
    {kPropertyContentType, kType, true},
    {kPropertyTransferEncoding, "Content-Transfer-Encoding", true},
    {kPropertyContentId, "Content-ID", true},
    {kPropertyDescription, "Content-Description", true},
};

// A new parameter is always quoted.
void setNameParameter(HeaderList& headers, std::string_view field, std::string_view param,
                      const oxu::wstring_t& name) {
  std::u16string value(name);
  // A name such as a b.txt goes in as "a b.txt"; without quotes the space would end the value.
  if (!HasHeaderParameter(headers, field, param)) value = u'"' + value + u'"';
  SetHeaderParameterValue(field, param, value, headers);
}

}  // namespace

// content_ is built from the members, not from the parameters, which have been moved from by then.
// This relies on context_ and entity_ being declared before it.
MimePart::MimePart(TreeContext context, Entity entity)
    : context_(std::move(context)),
      entity_(std::move(entity)),
      content_(entity_.content, context_.temporaries) {}

result_t MimePart::Write(IRandomAccessIO* io) {
  // Success with no output: the multipart around it leaves out the delimiter as well.
  if (deleted_) return oxu::sOk;
  return oxu::Guarded(context_.tracer, nullptr, [&] {
    AppendHeaders(entity_.headers, *io, entity_.lineBreak);
    // The empty line that ends the headers is written even when no body follows.
    AppendToIo(entity_.lineBreak, *io);
    writeBody(*io);
  });
}

void MimePart::writeBody(IRandomAccessIO& io) {
  const std::optional<Slice>& original = entity_.original;
  // Counts the bytes to copy from the end of the original. It starts as all of them, which is
  // right for an unchanged body, and shrinks to the trailer once the content is encoded.
  std::uint64_t keptSize = original ? original->size : 0;

  if (!original || content_.isChanged() || contentReplaced_) {
    // Empty content skips the encoder altogether, so not even an encoding's framing is written for
    // it.
    if (const Slice bytes = content_.bytes(); bytes.size != 0) {
      // The size as received may no longer hold, so it is replaced before the encoder gets the
      // info.
      entity_.encodingInfo.fileSize = bytes.size;
      CodingStream encoder(CodingStream::kEncode, io, entity_.encoding.kind, entity_.encodingInfo);
      bytes.copyTo(encoder);
      encoder.finish();
    }
    // What follows a uuencoded block is no part of the content, and outlives a change of that.
    keptSize = entity_.encodingInfo.uuTrailerSize;
  }
  // With an original of 500 bytes and a trailer of 20, an unchanged body copies 0 to 500, and a
  // changed one copies 480 to 500 behind the encoded content. A trailer size other than 0 requires
  // an original.
  if (keptSize != 0) {
    IoWriter writer(io);
    original->between(original->size - keptSize, original->size).copyTo(writer);
  }
}

result_t MimePart::ReadAt(std::uint64_t position, oxu::ByteRange* range) {
  return content_.ReadAt(position, range);
}

result_t MimePart::WriteAt(std::uint64_t position, oxu::ByteRange* range) {
  // Set before the outcome is known, so a failed write also leaves the part modified.
  modified_ = true;
  return content_.WriteAt(position, range);
}

result_t MimePart::SetSize(std::uint64_t size) {
  modified_ = true;
  return content_.SetSize(size);
}

void MimePart::replaceContent(Slice bytes) noexcept {
  content_.reset(std::move(bytes));
  // Makes writeBody encode the new bytes even where an original exists. modified_ is left alone
  // here.
  contentReplaced_ = true;
}

result_t MimePart::GetProperty(std::uint32_t id, oxu::variant_t* value) {
  if (!value) return oxu::eInvalidArgument;
  return PropertyAccess(context_.tracer, "MimePart").get(id, [&] {
    return readProperty(id, *value);
  });
}

result_t MimePart::SetProperty(std::uint32_t id, const oxu::variant_t* value) {
  if (!value) return oxu::eInvalidArgument;
  const std::string before = entity_.headers.toString();
  const result_t result =
      PropertyAccess(context_.tracer, "MimePart").set(id, *value, [&](const oxu::wstring_t& text) {
        return writeProperty(id, text);
      });
  // Comparing the whole header text means that setting a value it already has is no modification.
  // It also notices a change that was made before the operation failed, because errors arrive here
  // as a result and not as an exception.
  modified_ |= entity_.headers.toString() != before;
  return result;
}

result_t MimePart::readProperty(std::uint32_t id, oxu::variant_t& value) {
  switch (id) {
    case kPropertySize:
    case kPropertySize2:
      return Answer(value, SizeOf(*this));
    case kPropertyObjectType:
      return Answer(value, std::int32_t{3});
    case kPropertyName:
    case kPropertyName2:
    case kPropertyName3:
      return Answer(value, displayName());
    case kPropertyOrigin:
      return Answer(value, kMimeParserOrigin);
    case kPropertyKind:
      return Answer<std::uint32_t>(value, kind());
    case kPropertyFileName:
      return Answer(value, fileName());
    case kPropertyCharset:
      return Answer(value, GetHeaderParameterValue(entity_.headers, kType, "charset"));
  }
  const HeaderProperty* const property = FindHeaderProperty(kPartHeaders, id);
  if (!property) return oxu::ePropertyNotFound;
  return Answer(value, GetDecodedHeaderValue(entity_.headers, property->field));
}

result_t MimePart::writeProperty(std::uint32_t id, const oxu::wstring_t& text) {
  if (id == kPropertyFileName) {
    setFileName(text);
  } else if (id == kPropertyCharset) {
    SetHeaderParameterValue(kType, "charset", text, entity_.headers);
  } else if (const HeaderProperty* const property = FindHeaderProperty(kPartHeaders, id)) {
    SetHeaderValue(property->field, text, entity_.headers);
  } else {
    return oxu::ePropertyNotFound;
  }
  return oxu::sOk;
}

// The order of the tests decides. A part without Content-Type is body text whatever its
// disposition says, and message/rfc822 is an embedded message even when marked as attachment.
// After these, text/html with the disposition attachment is an attachment, and so is a type
// outside the four, such as text/csv, without any disposition.
PartKind MimePart::kind() {
  const HeaderField* const field = entity_.headers.tryFind(kType);
  if (!field) return kBodyText;
  const std::string& type = field->value();
  if (type == "message/rfc822") return kEmbeddedMessage;
  if (entity_.headers.valueOf(kDisposition) == "attachment") return kAttachment;
  const bool text = type == "text/plain" || type == "text/html" || type == "text/enriched" ||
                    type == "text/calendar";
  return text ? kBodyText : kAttachment;
}

// The disposition's filename goes before the type's name. With neither, the second lookup raises
// NotFoundException, which displayName depends on.
oxu::wstring_t MimePart::fileName() {
  const HeaderField* const disposition = entity_.headers.tryFind(kDisposition);
  return disposition && disposition->hasParam("filename")
             ? GetHeaderParameterValue(entity_.headers, kDisposition, "filename")
             : GetHeaderParameterValue(entity_.headers, kType, "name");
}

oxu::wstring_t MimePart::displayName() {
  try {
    return fileName();
  } catch (const NotFoundException&) {
    // Stays as the answer when there is no Content-Type, in line with the default type of MIME.
    oxu::wstring_t type(u"text/plain");
    TryGetDecodedHeaderValue(entity_.headers, context_.tracer, kType, type);
    return type;
  }
}

void MimePart::setFileName(const oxu::wstring_t& name) {
  // Checked before any field is touched, so a refused name leaves the headers as they were.
  if (kind() != kAttachment) oxu::ThrowCheckFailed();
  HeaderList& headers = entity_.headers;
  setNameParameter(headers, kType, "name", name);  // every attachment has a type
  // An existing disposition keeps its value: an inline image gets its filename and stays inline.
  if (!headers.contains(kDisposition)) headers.addField(kDisposition, "attachment");
  setNameParameter(headers, kDisposition, "filename", name);
}

// The list is taken anew at each call. parts() runs inside the guard because it may throw, and
// relinquish hands the enumerator's reference to the caller.
result_t ContainerPart::EnumerateParts(std::uint32_t, IMimePartEnumerator** out) {
  if (IsDeleted()) return oxu::eNotSupported;
  return oxu::Guarded(context().tracer, nullptr, [&] {
    *out = CreateMimeMessageEnumerator(context().tracer, parts()).relinquish();
  });
}

}  // namespace mime
