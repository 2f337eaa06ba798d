/*
 * Makes an embedded message its own single part, answers its kind itself and leaves other
 * properties to `MimePart`.
 */
#include "mime_parser/objects/message_mime_part.h"

#include "mime_parser/objects/rebuild.h"

namespace mime {

result_t MessageMimePart::Flush() {
  // A part that is not the root has no owner and counts as flushed.
  if (!owner_ || !IsModified()) return oxu::sOk;
  return Rebuild(context(), "MessageMimePart", *this, *owner_);
}

result_t MessageMimePart::GetProperty(std::uint32_t id, oxu::variant_t* value) {
  if (!value) return oxu::eInvalidArgument;
  if (id == kPropertyKind) return Answer<std::uint32_t>(*value, kEmbeddedMessage);
  return MimePart::GetProperty(id, value);
}

MimeObjects MessageMimePart::parts() {
  MimeObjects itself;
  itself.push_back(ObjectPtr<IMimeObject>(this));
  return itself;
}

}  // namespace mime
