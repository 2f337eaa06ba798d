// A multipart: its children, and the text around them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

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
  void AddChild(ObjectPtr<IMimeObject> child);
  void AppendPreamble(std::string_view text);
  void AppendEpilogue(std::string_view text);
  // For each of its delimiters, as the parser has read it. Raises CheckFailedException for a
  // shorter one of another multipart, when its own is longer than any line may be.
  void NoteDelimiter(std::string_view boundary, bool closing, std::string_view suffix);

  // IMimeObject. With no part left it counts as deleted, but not when it never had any.
  result_t Write(IRandomAccessIO* io) override;
  void Delete() override {
    hadParts_ = true;
    gone_ = children_.size();
  }
  oxu::string_t GetHeaders() override;
  bool IsModified() override;
  bool IsDeleted() override;

  // IMultipartMimePart
  result_t CollectParts(MimeObjects* out) override;

 private:
  struct Child {
    ObjectPtr<IMimeObject> object;
    // Text behind the boundary. To readers that want the exact boundary its line is no delimiter,
    // and the child is the end of the one before.
    std::string suffix;
  };

  // Whether one is left, at any depth.
  bool hasParts();

  const ObjectPtr<oxu::ITracer> tracer_;
  const HeaderList headers_;
  const std::string lineBreak_;
  std::string boundary_;
  bool learned_ = false;  // the boundary, from the first delimiter
  bool closed_ = false;
  bool closingLineEnds_ = false;  // with a line break
  std::string suffix_;            // of the last delimiter, until a child takes it
  std::vector<Child> children_;
  std::string preamble_;
  std::string epilogue_;
  std::size_t gone_ = 0;   // the first children, without a part left in any: none comes back
  bool hadParts_ = false;  // in those
};

// Appends the object unless it is deleted, or for a multipart the parts in it.
void CollectLeaves(const ObjectPtr<IMimeObject>& object, MimeObjects& out);

}  // namespace mime
