// One attachment of a TNEF stream, as callers see it.
#pragma once

#include <oxu/runtime/implements.h>

#include "mime_parser/objects/property_access.h"
#include "mime_parser/streams/content.h"
#include "mime_parser/tnef/attachment.h"

namespace mime {

class TnefPart : public oxu::Implements<IMimeObject, IRandomAccessIO, MimeProperties> {
 public:
  TnefPart(const TreeContext& context, const Slice& stream, Attachment attachment);

  const Attachment& attachment() const { return attachment_; }
  const Content& data() const { return data_; }
  // The stream was written anew, with the data as it is now.
  void moveTo(const Slice& stream, Attachment attachment) noexcept;

  // IMimeObject. It is its TnefMessage that writes it.
  result_t Write(IRandomAccessIO*) override { return oxu::sOk; }
  void Delete() override { deleted_ = true; }
  oxu::string_t GetHeaders() override { return {}; }
  bool IsModified() override { return modified_ || deleted_; }
  bool IsDeleted() override { return deleted_; }

  // IRandomAccessIO. One without a place for data answers eNotSupported to changes.
  result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override {
    return data_.ReadAt(position, range);
  }
  result_t WriteAt(std::uint64_t position, oxu::ByteRange* range) override;
  result_t Flush() override { return oxu::sOk; }
  result_t GetSize(std::uint64_t* size) override { return data_.GetSize(size); }
  result_t SetSize(std::uint64_t size) override;

  // IIOProperties
  result_t GetProperty(std::uint32_t id, oxu::variant_t* value) override;

 private:
  result_t readProperty(std::uint32_t id, oxu::variant_t& value);

  const ObjectPtr<oxu::ITracer> tracer_;
  Attachment attachment_;
  Content data_;
  bool modified_ = false;
  bool deleted_ = false;
};

}  // namespace mime
