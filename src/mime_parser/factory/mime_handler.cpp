/*
 * Builds a tree of MIME objects from a parser's events. A header opens either a multipart, which
 * goes on the stack `multiparts_`, or a leaf, whose body `builder_` collects until finishLeaf()
 * makes an object of it and attaches it to its parent. An embedded message is a leaf, too: while
 * verbatim() holds, the events inside it are written to the builder as they came. `level_` decides
 * which multiparts are still open, and whether a delimiter lies inside the embedded message or
 * ends it. handleMessageEnd() comes last and finishes a leaf that is still open.
 */
#include "mime_parser/factory/mime_handler.h"

#include "mime_parser/codecs/characters.h"
#include "mime_parser/headers/header_access.h"
#include "mime_parser/objects/message_mime_part.h"
#include "mime_parser/streams/spilling_io.h"
#include "mime_parser/tnef/tnef_message.h"
#include "oxu/runtime/object/object.h"

namespace mime {
namespace {

bool hasType(HeaderList& headers, std::string_view type) {
  return oxu::text::EqualsIgnoreCaseAscii(headers.valueOf("Content-Type"), type);
}

}  // namespace

// The last initializer reads the members, since the parameters have been moved from by then; both
// members must therefore be declared before `store_`.
MimeHandler::MimeHandler(TreeContext context, ObjectPtr<IRandomAccessIO> source)
    : context_(std::move(context)),
      source_(std::move(source)),
      store_(CreateSpillingIo(SizeOf(*source_), CreateTemporary(*context_.temporaries))) {}

void MimeHandler::handleHeaderChunk(const Chunk& line) {
  if (verbatim()) builder_->write(line);
}

void MimeHandler::handleHeaderEnd(const HeaderEndEvent& event) {
  if (verbatim()) return builder_->write(event.terminator);

  HeaderList& headers = event.headers;
  const ContentKind kind = headers.getContentKind();
  const bool top = !message_;
  if (top) {
    const std::string_view line = event.terminator.text;
    if (const std::size_t at = line.find_first_of("\r\n"); at != line.npos) {
      lineBreak_ = lineBreakStyle(line.substr(at));
    }
    // Here `message_` stays null, and from that finishLeaf() knows that this leaf becomes the root
    // itself.
    if (kind == ContentKind::Message) return openLeaf(Mode::kMessage, headers, headers);
    root_ = message_ = oxu::Object<MimeMessage>::New(context_, source_, headers, lineBreak_);
  }

  HeaderList ownHeaders = headers;
  if (top) ownHeaders.clear();  // they are the root's
  if (kind == ContentKind::Multipart) {
    openMultipart(headers, std::move(ownHeaders));
  } else {
    openLeaf(classify(event), headers, std::move(ownHeaders));
  }
}

void MimeHandler::handlePreambleChunk(const Chunk& chunk) {
  if (verbatim()) return builder_->write(chunk);
  innermost().part->AppendPreamble(chunk.text);
}

void MimeHandler::handleEpilogueChunk(const Chunk& chunk) {
  if (verbatim()) return builder_->write(chunk);
  innermost().part->AppendEpilogue(chunk.text);
}

void MimeHandler::handleBoundary(const BoundaryEvent& event) {
  // A delimiter deeper than the leaf belongs to a multipart within the embedded message, and is
  // just more of its bytes. Any other one ends that message.
  if (verbatim() && level_ > leaf_.level) {
    builder_->write(event.precedingLineBreak);
    builder_->write(event.line);
    return;
  }
  if (verbatim() && event.precedingLineBreak.text.empty()) builder_->shareLastLineBreak();
  if (builder_) finishLeaf();  // an embedded message, or a part that has only a header
  // Must come before innermost() is asked, so that the delimiter is noted at the multipart it
  // belongs to and not at one nested in it that has just ended.
  closeMultiparts();
  const Boundary& found = event.boundary;
  innermost().part->NoteDelimiter(found.boundary, found.closing, found.suffix);
}

void MimeHandler::handleBodyEnd() {
  if (!verbatim()) finishLeaf();
}

void MimeHandler::handleLeaveLevels(std::uint32_t, std::uint32_t to) {
  level_ = to;
  closeMultiparts();
}

void MimeHandler::handleMessageEnd() {
  if (verbatim()) finishLeaf();
  // finishLeaf() sets `bodyDone_`, so this check has to stand before the call below: after it, the
  // check would pass even if no leaf had been finished until then.
  if (!bodyDone_) oxu::ThrowCheckFailed();
  if (builder_) finishLeaf();  // the input has ended in its header
}

void MimeHandler::uuBegin(std::string_view, std::string_view) {
  if (!verbatim()) builder().switchToUuencode();
}

MimeHandler::OpenMultipart& MimeHandler::innermost() {
  if (multiparts_.empty()) oxu::ThrowCheckFailed();
  return multiparts_.back();
}

void MimeHandler::openMultipart(HeaderList& headers, HeaderList ownHeaders) {
  const bool digest = hasType(headers, "multipart/digest");
  auto part = oxu::Object<MultipartMimePart>::New(context_.tracer, std::move(ownHeaders),
                                                  lineBreak_, headers.getBoundary());
  // Attached before it is pushed, while innermost() is still its parent. The level stored is that
  // of its parts: a multipart opened at level 0 is kept with 1, and closeMultiparts() removes it
  // once `level_` is back at 0.
  attach(multiparts_.empty() ? nullptr : innermost().part, part);
  multiparts_.push_back({std::move(part), level_ + 1, digest});
}

void MimeHandler::closeMultiparts() {
  while (!multiparts_.empty() && multiparts_.back().level > level_) multiparts_.pop_back();
}

MimeHandler::Mode MimeHandler::classify(const HeaderEndEvent& event) {
  HeaderList& headers = event.headers;
  if (!headers.contains("Content-Type")) {
    // In a digest, a part without a Content-Type is a message and not text, as RFC 2046 has it.
    return !multiparts_.empty() && innermost().digest ? Mode::kMessage : Mode::kLeaf;
  }
  if (headers.getContentKind() == ContentKind::Message) return Mode::kMessage;
  const bool hasBody = !event.terminator.text.empty();
  return hasBody && hasType(headers, "application/ms-tnef") ? Mode::kTnef : Mode::kLeaf;
}

void MimeHandler::openLeaf(Mode mode, HeaderList& headers, HeaderList ownHeaders) {
  // The parent is remembered now, because handleLeaveLevels() may take it off the stack before
  // handleMessageEnd() finishes the leaf.
  leaf_ = {mode, level_, multiparts_.empty() ? nullptr : innermost().part, {}};
  if (mode == Mode::kTnef && headers.find("Content-Type").hasParam("name")) {
    leaf_.tnefName = GetHeaderParameterValue(headers, "Content-Type", "name");
  }

  Entity entity;
  entity.headers = std::move(ownHeaders);
  entity.lineBreak = lineBreak_;
  // An embedded message keeps the default encoding of Entity, whatever its header says.
  if (mode != Mode::kMessage) entity.encoding = headers.getTransferEncoding();
  builder_.emplace(std::move(entity), source_, store_);
}

void MimeHandler::finishLeaf() {
  Entity entity = builder().finish();
  builder_.reset();
  bodyDone_ = true;
  if (leaf_.mode == Mode::kLeaf) {
    attach(leaf_.parent, oxu::Object<MimePart>::New(context_, std::move(entity)));
  } else if (leaf_.mode == Mode::kTnef) {
    attach(leaf_.parent, makeTnef(std::move(entity)));
  } else if (message_) {
    attach(leaf_.parent, oxu::Object<MessageMimePart>::New(context_, std::move(entity), nullptr));
  } else {
    root_ = oxu::Object<MessageMimePart>::New(context_, std::move(entity), source_);
  }
}

ObjectPtr<IMimeObject> MimeHandler::makeTnef(Entity entity) {
  try {
    // `entity` is not moved here, because the handler below still needs it to make an ordinary
    // part when the content can't be read as TNEF. Exceptions of other types pass through.
    return oxu::Object<TnefMessage>::New(context_, entity, leaf_.tnefName);
  } catch (const oxu::CheckResultFailedException& error) {
    oxu::Trace(context_.tracer, oxu::kTraceWarning)
        << "MimeHandler: A part is no TNEF stream: "
        << oxu::ResultCodeWithText{error.GetResultCode()};
    return oxu::Object<MimePart>::New(context_, std::move(entity));
  }
}

void MimeHandler::attach(const ObjectPtr<MultipartMimePart>& parent,
                         ObjectPtr<IMimeObject> object) {
  // Without a parent the object becomes the body of the root message, so `message_` must be set by
  // then; handleHeaderEnd() creates it before it opens anything that is attached.
  if (parent) {
    parent->AddChild(std::move(object));
  } else {
    CheckResult(message_->SetBody(object.get()));
  }
}

}  // namespace mime
