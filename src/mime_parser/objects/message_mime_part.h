// An embedded message, whose content is its text byte for byte.
#pragma once

#include "mime_parser/objects/mime_part.h"

namespace mime {

class MessageMimePart : public ContainerPart {
 public:
  // `owner` is the source of the build when the part is its root, and else null.
  MessageMimePart(TreeContext context, Entity entity, ObjectPtr<IRandomAccessIO> owner)
      : ContainerPart(std::move(context), std::move(entity)), owner_(std::move(owner)) {}

  // Writes a changed part back into its owner.
  result_t Flush() override;
  result_t GetProperty(std::uint32_t id, oxu::variant_t* value) override;

 private:
  MimeObjects parts() override;

  const ObjectPtr<IRandomAccessIO> owner_;
};

}  // namespace mime
