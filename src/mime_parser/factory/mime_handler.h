// Turns the parser's events for one mail into its tree of objects.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "mime_parser/factory/mime_part_builder.h"
#include "mime_parser/objects/mime_message.h"
#include "mime_parser/objects/multipart_mime_part.h"
#include "mime_parser/parser/parser_handler.h"
#include "mime_parser/parser/uu_detect_filter.h"

namespace mime {

// An embedded message is not taken apart: the events inside it are put together again to its text.
class MimeHandler final : public ParserHandler, public UuDetectionListener {
 public:
  MimeHandler(TreeContext context, ObjectPtr<IRandomAccessIO> source);

  // After the end of the message.
  const ObjectPtr<IMimeContainer>& root() const { return root_; }

  // ParserHandler
  void handleHeaderChunk(const Chunk& line) override;
  void handleHeaderEnd(const HeaderEndEvent& event) override;
  void handleBodyChunk(const Chunk& chunk) override { builder().write(chunk); }
  void handlePreambleChunk(const Chunk& chunk) override;
  void handleEpilogueChunk(const Chunk& chunk) override;
  void handleBoundary(const BoundaryEvent& event) override;
  void handleBodyEnd() override;
  void handleMessageEnd() override;
  void handleEnterLevel(std::uint32_t level) override { level_ = level; }
  void handleLeaveLevels(std::uint32_t from, std::uint32_t to) override;

  // UuDetectionListener
  void uuBegin(std::string_view mode, std::string_view fileName) override;
  void uuEnd() override {}

 private:
  enum class Mode { kLeaf, kMessage, kTnef };

  struct OpenMultipart {
    ObjectPtr<MultipartMimePart> part;
    std::uint32_t level;  // of its children
    bool digest;
  };

  // The leaf that is being received.
  struct OpenLeaf {
    Mode mode = Mode::kLeaf;
    std::uint32_t level = 0;
    ObjectPtr<MultipartMimePart> parent;  // null at the top
    oxu::wstring_t tnefName;
  };

  bool verbatim() const { return builder_ && leaf_.mode == Mode::kMessage; }
  MimePartBuilder& builder() {
    if (!builder_) oxu::ThrowCheckFailed();
    return *builder_;
  }
  OpenMultipart& innermost();

  void openMultipart(HeaderList& headers, HeaderList ownHeaders);
  Mode classify(const HeaderEndEvent& event);
  void openLeaf(Mode mode, HeaderList& headers, HeaderList ownHeaders);
  void finishLeaf();
  // One that only calls itself TNEF becomes a part like any other.
  ObjectPtr<IMimeObject> makeTnef(Entity entity);
  void attach(const ObjectPtr<MultipartMimePart>& parent, ObjectPtr<IMimeObject> object);
  void closeMultiparts();

  const TreeContext context_;
  const ObjectPtr<IRandomAccessIO> source_;
  const ObjectPtr<IRandomAccessIO> store_;  // the content of all leaves
  std::string lineBreak_ = "\r\n";
  std::uint32_t level_ = 0;
  std::vector<OpenMultipart> multiparts_;
  OpenLeaf leaf_;
  std::optional<MimePartBuilder> builder_;
  bool bodyDone_ = false;
  ObjectPtr<MimeMessage> message_;
  ObjectPtr<IMimeContainer> root_;
};

}  // namespace mime
