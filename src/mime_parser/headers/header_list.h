// The header block of one entity, and what it says about the content.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "mime_parser/codecs/encoding.h"
#include "mime_parser/headers/header_field.h"

namespace mime {

enum class ContentKind { Multipart, Message, Other };

// A field is pending while lines may still join it; the next field or any lookup completes it.
// Copies share their completed fields. Names are compared without regard to case.
class HeaderList {
 public:
  // With its line break. `append` joins it to the pending field however it begins.
  void addLine(std::string_view line, bool append = false);
  void addField(std::string_view name, std::string_view value);
  // Answers how many there were.
  std::size_t remove(std::string_view name);
  void clear();

  // The first of that name. Raises HeaderFieldNotFound.
  HeaderField& find(std::string_view name);
  // The same, or null.
  HeaderField* tryFind(std::string_view name);
  bool contains(std::string_view name) { return tryFind(name) != nullptr; }
  // Its value, or an empty one.
  std::string_view valueOf(std::string_view name);

  bool isEmpty() const { return fields_.empty() && pending_.empty(); }
  std::size_t completedCount() const { return fields_.size(); }
  // The pending field when that is a single line; else empty.
  std::string_view solePendingLine() const;
  std::string toString() const;

  // For the fields that are added.
  void setLineBreak(std::string_view lineBreak) { lineBreak_ = lineBreak; }

  ContentKind getContentKind();
  TransferEncoding getTransferEncoding();
  // Without the leading hyphens. Empty when none is declared.
  std::string getBoundary();

 private:
  void completePending();
  TransferEncoding::Kind declaredEncoding();

  std::vector<std::shared_ptr<HeaderField>> fields_;
  std::string pending_;
  std::size_t pendingLines_ = 0;
  std::string lineBreak_ = "\r\n";
};

}  // namespace mime
