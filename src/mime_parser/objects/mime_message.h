// The root of a mail: the top-level header fields, one body, and the source that both came from.
#pragma once

#include <oxu/runtime/implements.h>

#include "mime_parser/headers/header_list.h"
#include "mime_parser/objects/property_access.h"

namespace mime {

// Reading and editing go separate ways here: ReadAt and GetSize answer from source_, while
// headers_ and body_ hold the parsed state that can be changed. An edit is therefore not seen by a
// reader of the message until Flush has changed the source.
class MimeMessage : public oxu::Implements<IMimeObject, IMimeMessageBody, IRandomAccessIO,
                                           IMimeContainer, MimeProperties> {
 public:
  MimeMessage(TreeContext context, ObjectPtr<IRandomAccessIO> source, HeaderList headers,
              std::string lineBreak)
      : context_(std::move(context)),
        source_(std::move(source)),
        headers_(std::move(headers)),
        lineBreak_(std::move(lineBreak)) {}

  // IMimeObject
  result_t Write(IRandomAccessIO* io) override;
  // Only marks the message, which from then on also counts as modified; the source keeps its
  // bytes.
  void Delete() override { deleted_ = true; }
  oxu::string_t GetHeaders() override;
  // body_ is null until one has been set, hence the test before the call. Changes within the parts
  // are asked for afresh, so modified_ needn't follow them.
  bool IsModified() override { return modified_ || deleted_ || (body_ && body_->IsModified()); }
  bool IsDeleted() override { return deleted_; }

  // IMimeMessageBody
  result_t SetBody(IMimeObject* body) override;

  // IRandomAccessIO: the source, which only Flush changes.
  result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override {
    return source_->ReadAt(position, range);
  }
  // Raw bytes written to the source would leave headers_ and body_ describing a text that is no
  // longer there.
  result_t WriteAt(std::uint64_t, oxu::ByteRange*) override { return oxu::eNotImplemented; }
  result_t Flush() override;
  result_t GetSize(std::uint64_t* size) override { return source_->GetSize(size); }
  result_t SetSize(std::uint64_t) override { return oxu::eNotImplemented; }

  // IMimeContainer
  result_t Reserved3() override { return oxu::eNotImplemented; }
  result_t Reserved4() override { return oxu::eNotImplemented; }
  result_t EnumerateParts(std::uint32_t unused, IMimePartEnumerator** out) override;

  // IIOProperties
  result_t GetProperty(std::uint32_t id, oxu::variant_t* value) override;
  result_t SetProperty(std::uint32_t id, const oxu::variant_t* value) override;

 private:
  result_t readProperty(std::uint32_t id, oxu::variant_t& value);
  result_t writeProperty(std::uint32_t id, const oxu::wstring_t& text);
  bool isSignedOrEncrypted();
  std::optional<std::u16string> tryHeader(std::string_view field);
  std::u16string timeText();
  oxu::wstring_t summary();

  const TreeContext context_;
  // The pointer is fixed for the life of the message, but what it points to can change with Flush.
  const ObjectPtr<IRandomAccessIO> source_;
  HeaderList headers_;
  const std::string lineBreak_;
  ObjectPtr<IMimeObject> body_;
  bool modified_ = false;
  bool deleted_ = false;
};

}  // namespace mime
