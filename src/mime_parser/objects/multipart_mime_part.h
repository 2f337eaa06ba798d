// A multipart: its children, and the text around them.
#pragma once

#include <string>
#include <string_view>

#include <oxu/runtime/implements.h>

#include "mime_parser/headers/header_list.h"
#include "mime_parser/objects/tree_context.h"

namespace mime {

class MultipartMimePart : public oxu::Implements<IMimeObject, IMultipartMimePart> {
 public:
  static constexpr std::size_t kLongestPreamble = 1 << 20;  // and epilogue

  // `headers` is empty for the body of the root; `boundary` when none was declared.
  MultipartMimePart(ObjectPtr<oxu::ITracer> tracer, HeaderList headers, std::string lineBreak,
                    std::string boundary);

  // While it is built. Too long a text raises CheckFailedException.
  void AddChild(ObjectPtr<IMimeObject> child) { children_.push_back(std::move(child)); }
  void AppendPreamble(std::string_view text);
  void AppendEpilogue(std::string_view text);
  // For each of its delimiters. Without a declared boundary, the first one gives it.
  void NoteBoundary(std::string_view boundary);

  // IMimeObject. With no child left, it counts as deleted.
  result_t Write(IRandomAccessIO* io) override;
  void Delete() override { deleted_ = true; }
  oxu::string_t GetHeaders() override;
  bool IsModified() override;
  bool IsDeleted() override;

  // IMultipartMimePart
  result_t CollectParts(MimeObjects* out) override;

 private:
  const ObjectPtr<oxu::ITracer> tracer_;
  const HeaderList headers_;
  const std::string lineBreak_;
  std::string boundary_;
  const bool declared_;
  MimeObjects children_;
  std::string preamble_;
  std::string epilogue_;
  bool deleted_ = false;
};

// Appends the object unless it is deleted, or for a multipart the parts in it.
void CollectLeaves(const ObjectPtr<IMimeObject>& object, MimeObjects& out);

}  // namespace mime
