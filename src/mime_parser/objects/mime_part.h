// A leaf of the tree: header fields and decoded content.
#pragma once

#include <optional>
#include <string>

#include <oxu/runtime/implements.h>

#include "mime_parser/headers/header_list.h"
#include "mime_parser/objects/property_access.h"
#include "mime_parser/streams/content.h"

namespace mime {

// An entity as it was received.
struct Entity {
  HeaderList headers;
  std::string lineBreak;
  TransferEncoding encoding;
  // Not constant over the life of a part: writing a changed body stores the new content's size in
  // it.
  EncodingInfo encodingInfo;
  // What the part's content starts from; later changes go to content_ and not back to here.
  Slice content;
  // The body as it came, when encoding the content would not give that back. It is written while
  // the content is unchanged.
  std::optional<Slice> original;
};

// Keeps the received entity beside a working copy of its content, so that Write can choose between
// the original bytes and a new encoding. Changes are tracked by separate flags, as not each of
// them concerns both the headers and the body.
class MimePart : public oxu::Implements<IMimeObject, IRandomAccessIO, MimeProperties> {
 public:
  MimePart(TreeContext context, Entity entity);

  // IMimeObject
  result_t Write(IRandomAccessIO* io) override;
  // The part keeps its data and can still be read; Write then leaves it out.
  void Delete() override { deleted_ = true; }
  oxu::string_t GetHeaders() override { return oxu::string_t(entity_.headers.toString()); }
  bool IsModified() override { return modified_ || deleted_; }
  bool IsDeleted() override { return deleted_; }

  // IRandomAccessIO
  result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override;
  result_t WriteAt(std::uint64_t position, oxu::ByteRange* range) override;
  // Reaches the content only. The mail that the part came from is not rewritten by it.
  result_t Flush() override { return content_.Flush(); }
  result_t GetSize(std::uint64_t* size) override { return content_.GetSize(size); }
  result_t SetSize(std::uint64_t size) override;

  // IIOProperties
  result_t GetProperty(std::uint32_t id, oxu::variant_t* value) override;
  result_t SetProperty(std::uint32_t id, const oxu::variant_t* value) override;

 protected:
  const TreeContext& context() const { return context_; }
  const Content& content() const { return content_; }
  void replaceContent(Slice bytes) noexcept;

 private:
  void writeBody(IRandomAccessIO& io);
  result_t readProperty(std::uint32_t id, oxu::variant_t& value);
  result_t writeProperty(std::uint32_t id, const oxu::wstring_t& text);
  PartKind kind();
  oxu::wstring_t fileName();
  oxu::wstring_t displayName();
  void setFileName(const oxu::wstring_t& name);

  const TreeContext context_;
  Entity entity_;
  // Must stay below context_ and entity_, since the constructor builds it from them.
  Content content_;
  // Set by replaceContent and never cleared, so the original body isn't used again after that.
  bool contentReplaced_ = false;
  bool modified_ = false;
  bool deleted_ = false;
};

// A leaf that has parts of its own.
class ContainerPart : public MimePart, public oxu::Implements<IMimeContainer> {
 public:
  using MimePart::MimePart;

  // Both bases declare these two. Leaving them to the concrete class gives the object a single
  // reference count, whichever base a caller holds.
  std::uint32_t AddRef() override = 0;
  std::uint32_t Release() override = 0;
  result_t QueryInterface(oxu::iid_t id, void** out) override {
    // MimePart doesn't list IMimeContainer, so that id goes to the second base; all others go to
    // the first.
    return id == IMimeContainer::Id ? oxu::Implements<IMimeContainer>::QueryInterface(id, out)
                                    : MimePart::QueryInterface(id, out);
  }

  result_t Reserved3() override { return oxu::eNotImplemented; }
  result_t Reserved4() override { return oxu::eNotImplemented; }
  result_t EnumerateParts(std::uint32_t unused, IMimePartEnumerator** out) override;

 private:
  // Called by EnumerateParts within its guard, so an implementation may throw.
  virtual MimeObjects parts() = 0;
};

}  // namespace mime
