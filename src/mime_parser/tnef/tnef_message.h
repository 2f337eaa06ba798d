// A part whose content is a TNEF stream, with the attachments in that as parts of its own.
#pragma once

#include <vector>

#include "mime_parser/objects/mime_part.h"
#include "mime_parser/tnef/tnef_part.h"

namespace mime {

class TnefMessage : public ContainerPart {
 public:
  // Raises what ReadTnef raises.
  TnefMessage(TreeContext context, Entity entity, oxu::wstring_t name);

  // First brings the stream up to date with its parts. That answers eInvalidState when the stream
  // itself was resized meanwhile.
  result_t Write(IRandomAccessIO* io) override;
  bool IsModified() override;
  result_t Flush() override { return oxu::sOk; }
  result_t GetProperty(std::uint32_t id, oxu::variant_t* value) override;

 private:
  MimeObjects parts() override;
  void rewriteStream();

  const oxu::wstring_t name_;
  std::vector<ObjectPtr<TnefPart>> parts_;  // those in the stream
  std::uint64_t streamSize_ = 0;            // when their offsets were taken
  bool rewritten_ = false;
};

}  // namespace mime
