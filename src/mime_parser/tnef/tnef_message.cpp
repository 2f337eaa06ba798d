/*
 * Presents the attachments of a TNEF stream as parts and folds changes to them back into it. The
 * constructor makes one TnefPart for each entry that ReadTnef finds, with offsets into the stream
 * as it was then. Write rebuilds the stream if a part is deleted or its data changed, gives the
 * parts their new places, and then has MimePart write the content.
 */
#include "mime_parser/tnef/tnef_message.h"

#include <algorithm>

#include "mime_parser/tnef/tnef_reader.h"
#include "mime_parser/tnef/tnef_writer.h"
#include "oxu/runtime/object/object.h"

namespace mime {

TnefMessage::TnefMessage(TreeContext tree, Entity entity, oxu::wstring_t name)
    : ContainerPart(std::move(tree), std::move(entity)), name_(std::move(name)) {
  const Slice stream = content().bytes();
  streamSize_ = stream.size;
  for (Attachment& attachment : ReadTnef(stream, context().tracer)) {
    parts_.push_back(oxu::Object<TnefPart>::New(context(), stream, std::move(attachment)));
  }
}

result_t TnefMessage::Write(IRandomAccessIO* io) {
  if (IsDeleted()) return oxu::sOk;
  return oxu::Guarded(context().tracer, nullptr, [&] {
    const auto pending = [](const auto& part) {
      // Not IsModified(), which stays true in a part after a rewrite and would force one at every
      // later Write.
      return part->IsDeleted() || part->data().isChanged();
    };
    if (std::any_of(parts_.begin(), parts_.end(), pending)) rewriteStream();
    return MimePart::Write(io);
  });
}

// Nothing changes until the new stream is whole.
void TnefMessage::rewriteStream() {
  const Slice old = content().bytes();
  if (old.size != streamSize_) oxu::ThrowCheckResultFailed(oxu::eInvalidState);

  TnefWriter writer(old, CreateTemporary(*context().temporaries));
  std::vector<Attachment> moved;
  for (const ObjectPtr<TnefPart>& part : parts_) {
    if (part->IsDeleted()) {
      writer.remove(part->attachment());
    } else if (part->data().isChanged()) {
      moved.push_back(writer.replaceData(part->attachment(), part->data().bytes()));
    } else {
      moved.push_back(writer.keep(part->attachment()));
    }
  }
  const Slice stream = writer.finish();

  // moved has no entry for a deleted part, so these must go before the indexes are matched: of
  // three parts with the second deleted, it holds the first and the third.
  std::erase_if(parts_, [](const auto& part) { return part->IsDeleted(); });
  for (std::size_t index = 0; index < parts_.size(); ++index) {
    // moveTo can't throw, so the parts don't end up split between two streams.
    parts_[index]->moveTo(stream, std::move(moved[index]));
  }
  replaceContent(stream);
  streamSize_ = stream.size;
  // Deleted parts are gone from parts_ by now and can't report the change any more.
  rewritten_ = true;
}

bool TnefMessage::IsModified() {
  return rewritten_ || MimePart::IsModified() ||
         std::any_of(parts_.begin(), parts_.end(),
                     [](const auto& part) { return part->IsModified(); });
}

result_t TnefMessage::GetProperty(std::uint32_t id, oxu::variant_t* value) {
  if (!value) return oxu::eInvalidArgument;
  return PropertyAccess(context().tracer, "TnefMessage").get(id, [&] {
    switch (id) {
      case kPropertyObjectType:
        return Answer(*value, std::int32_t{1});
      case kPropertyHasParts:
        return Answer(*value, true);
      case kPropertyName:
      case kPropertyName2:
      case kPropertyName3:
        return Answer(*value, name_);
      case kPropertyKind:  // the attachments are its parts, wherever in the mail it stands
        return Answer<std::uint32_t>(*value, kBodyText);
      default:
        return MimePart::GetProperty(id, value);
    }
  });
}

MimeObjects TnefMessage::parts() {
  MimeObjects left;
  for (const ObjectPtr<TnefPart>& part : parts_) {
    // A deleted part stays in parts_ until the next rewrite, which has to remove it from the
    // stream.
    if (!part->IsDeleted()) left.push_back(part);
  }
  return left;
}

}  // namespace mime
