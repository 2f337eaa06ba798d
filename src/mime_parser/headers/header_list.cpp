/*
 * Gathers raw lines into header fields and answers lookups by name, from which it derives the
 * content kind, the transfer encoding and the boundary. Lines collect in a pending text, and a
 * field object is made of it only when the next field begins or a lookup needs it. Lookups go
 * through that completion and so see the last field too, while `toString` and `solePendingLine`
 * leave it pending.
 */
#include "mime_parser/headers/header_list.h"

#include <utility>

#include <oxu/runtime/text/string_view.h>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/headers/field_text.h"

namespace mime {
namespace {

using oxu::text::EqualsIgnoreCaseAscii;
using oxu::text::StartsWithIgnoreCaseAscii;

// An empty name matches nothing, not even a field whose own name could not be read and is empty.
bool isNamed(const HeaderField& field, std::string_view name) {
  return !name.empty() && EqualsIgnoreCaseAscii(field.name(), name);
}

}  // namespace

void HeaderList::addLine(std::string_view line, bool append) {
  if (!append) {
    if (line.empty() || !IsSpace(line.front())) {
      completePending();
    } else if (pending_.empty() && !fields_.empty()) {
      // The last field is already complete, so the continuation goes into the field itself, and
      // copies of the list that share it get the line too.
      fields_.back()->addChunk(line);
      return;
    }
  }
  pending_ += line;
  ++pendingLines_;
}

void HeaderList::addField(std::string_view name, std::string_view value) {
  const std::string line = std::string(name).append(": ").append(value);
  addLine(FoldFieldLine(name, line, lineBreak_).append(lineBreak_));
}

std::size_t HeaderList::remove(std::string_view name) {
  completePending();
  return std::erase_if(fields_, [&](const auto& field) { return isNamed(*field, name); });
}

void HeaderList::clear() {
  fields_.clear();
  pending_.clear();
  pendingLines_ = 0;
}

void HeaderList::completePending() {
  if (!pending_.empty()) {
    fields_.push_back(std::make_shared<HeaderField>(std::exchange(pending_, {})));
  }
  // Reset even when there is no text, since an empty line is counted as well.
  pendingLines_ = 0;
}

HeaderField& HeaderList::find(std::string_view name) {
  HeaderField* const field = tryFind(name);
  if (!field) throw HeaderFieldNotFound(name);
  return *field;
}

HeaderField* HeaderList::tryFind(std::string_view name) {
  completePending();
  for (const auto& field : fields_) {
    if (isNamed(*field, name)) return field.get();
  }
  return nullptr;
}

// The view points into the field and lasts only until that field is changed or freed.
std::string_view HeaderList::valueOf(std::string_view name) {
  const HeaderField* const field = tryFind(name);
  return field ? field->value() : std::string_view();
}

std::string_view HeaderList::solePendingLine() const {
  return pendingLines_ == 1 ? pending_ : std::string_view();
}

std::string HeaderList::toString() const {
  std::string text;
  const auto append = [&](std::string_view field) {
    // The end of the input may have cut off the line break of the one before.
    if (!text.empty() && !isBreak(text.back())) text += lineBreak_;
    text += field;
  };
  for (const auto& field : fields_) append(field->toString());
  if (!pending_.empty()) append(pending_);
  return text;
}

ContentKind HeaderList::getContentKind() {
  const std::string_view type = valueOf("Content-Type");
  if (StartsWithIgnoreCaseAscii(type, "multipart/")) return ContentKind::Multipart;
  // A declared encoding makes an embedded message ordinary content: `message/rfc822` in base64 is
  // `Other`, whereas with `8bit`, which is not in the table, it is `Message`.
  const bool message = StartsWithIgnoreCaseAscii(type, "message/") &&
                       !EqualsIgnoreCaseAscii(type, "message/delivery-status") &&
                       !EqualsIgnoreCaseAscii(type, "message/feedback-report") &&
                       declaredEncoding() == TransferEncoding::kNone;
  return message ? ContentKind::Message : ContentKind::Other;
}

TransferEncoding::Kind HeaderList::declaredEncoding() {
  static constexpr std::pair<std::string_view, TransferEncoding::Kind> kNames[] = {
      {"quoted-printable", TransferEncoding::kQuotedPrintable},
      {"base64", TransferEncoding::kBase64},
      {"uue", TransferEncoding::kUuencode},
      {"x-uue", TransferEncoding::kUuencode},
      {"x-uuencode", TransferEncoding::kUuencode},
  };
  const std::string_view declared = valueOf("Content-Transfer-Encoding");
  for (const auto& [name, kind] : kNames) {
    if (EqualsIgnoreCaseAscii(declared, name)) return kind;
  }
  return TransferEncoding::kNone;
}

TransferEncoding HeaderList::getTransferEncoding() {
  const TransferEncoding::Kind kind = declaredEncoding();
  const std::string_view type = valueOf("Content-Type");
  if (EqualsIgnoreCaseAscii(type, "application/mac-binhex40")) {
    // Binhex may itself lie in a declared encoding, so `kBinhex` serves as an offset, and the
    // numbering of the kinds has to leave room for each sum.
    return {static_cast<TransferEncoding::Kind>(TransferEncoding::kBinhex + kind), true};
  }
  return {kind, !StartsWithIgnoreCaseAscii(type, "text/")};
}

std::string HeaderList::getBoundary() {
  const HeaderField* const type = tryFind("Content-Type");
  // `readParam` raises when the parameter is absent, so its presence is tested first.
  return type && type->hasParam("boundary") ? type->readParam("boundary") : std::string();
}

}  // namespace mime
