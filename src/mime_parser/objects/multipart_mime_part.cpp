#include "mime_parser/objects/multipart_mime_part.h"

#include <algorithm>
#include <utility>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/codecs/header_line.h"
#include "mime_parser/headers/header_access.h"
#include "oxu/runtime/trace/boundary.h"

namespace mime {
namespace {

void appendWithinLimit(std::string& section, std::string_view text) {
  if (section.size() + text.size() > MultipartMimePart::kLongestPreamble) oxu::ThrowCheckFailed();
  section += text;
}

}  // namespace

MultipartMimePart::MultipartMimePart(ObjectPtr<oxu::ITracer> tracer, HeaderList headers,
                                     std::string lineBreak, std::string boundary)
    : tracer_(std::move(tracer)),
      headers_(std::move(headers)),
      lineBreak_(std::move(lineBreak)),
      boundary_(std::move(boundary)) {}

void MultipartMimePart::AddChild(ObjectPtr<IMimeObject> child) {
  children_.push_back({std::move(child), std::exchange(suffix_, {})});
}

void MultipartMimePart::AppendPreamble(std::string_view text) {
  appendWithinLimit(preamble_, text);
}

void MultipartMimePart::AppendEpilogue(std::string_view text) {
  appendWithinLimit(epilogue_, text);
}

void MultipartMimePart::NoteDelimiter(std::string_view boundary, bool closing,
                                      std::string_view suffix) {
  // A learned one is the rest of its line. It holds even over one that a repair has brought in.
  if (children_.empty() && (boundary_.empty() || isBreak(boundary.back()))) {
    boundary_ = TrimEnd(boundary, isBreak);
    learned_ = true;
  }
  // The delimiters of an inner multipart that was never closed are written back as this one's. With
  // a huge boundary, a small mail of them would fill the disk.
  if (boundary.size() < boundary_.size() && boundary_.size() > kLongestLine) {
    oxu::ThrowCheckFailed();
  }
  closed_ |= closing;
  suffix_ = boundary == boundary_ ? TrimEnd(suffix, IsSpace) : "";
  closingLineEnds_ = closing && !suffix.empty() && isBreak(suffix.back());
}

// The line break before a delimiter belongs to that; the first one is the header's blank line.
result_t MultipartMimePart::Write(IRandomAccessIO* io) {
  if (IsDeleted()) return oxu::sOk;
  return oxu::Guarded(tracer_, nullptr, [&] {
    AppendHeaders(headers_, *io, lineBreak_);
    if (!preamble_.empty()) AppendToIo(lineBreak_ + preamble_, *io);
    const std::string delimiter = lineBreak_ + "--" + boundary_;
    bool afterDeleted = false;
    for (const auto& [child, suffix] : children_) {
      const bool ownDelimiter = std::exchange(afterDeleted, child->IsDeleted());
      if (afterDeleted) continue;
      AppendToIo(delimiter + (ownDelimiter ? "" : suffix) + lineBreak_, *io);
      if (const result_t result = child->Write(io); oxu::Failed(result)) return result;
    }
    // The closing delimiter of a learned boundary was read as the end of the last part.
    if (learned_ || (children_.empty() && !closed_)) return oxu::sOk;
    AppendToIo(delimiter + "--" + (closed_ ? suffix_ : ""), *io);
    if (!epilogue_.empty() || !headers_.isEmpty() || closingLineEnds_) {
      AppendToIo(lineBreak_ + epilogue_, *io);
    }
    return oxu::sOk;
  });
}

oxu::string_t MultipartMimePart::GetHeaders() {
  oxu::string_t text(headers_.toString());
  for (const Child& child : children_) text += child.object->GetHeaders();
  return text;
}

bool MultipartMimePart::IsModified() {
  return IsDeleted() || std::any_of(children_.begin(), children_.end(),
                                    [](const Child& child) { return child.object->IsModified(); });
}

bool MultipartMimePart::IsDeleted() { return !hasParts() && hadParts_; }

bool MultipartMimePart::hasParts() {
  for (; gone_ != children_.size(); ++gone_) {
    IMimeObject& child = *children_[gone_].object;
    auto* const multipart = dynamic_cast<MultipartMimePart*>(&child);
    if (multipart ? multipart->hasParts() : !child.IsDeleted()) return true;
    hadParts_ |= !multipart || multipart->hadParts_;
  }
  return false;
}

result_t MultipartMimePart::CollectParts(MimeObjects* out) {
  return oxu::Guarded(tracer_, nullptr, [&] {
    for (const Child& child : children_) CollectLeaves(child.object, *out);
  });
}

void CollectLeaves(const ObjectPtr<IMimeObject>& object, MimeObjects& out) {
  if (object->IsDeleted()) return;
  ObjectPtr<IMultipartMimePart> multipart;
  if (oxu::Succeeded(oxu::QueryInterface(object.get(), multipart))) {
    CheckResult(multipart->CollectParts(&out));
  } else {
    out.push_back(object);
  }
}

}  // namespace mime
