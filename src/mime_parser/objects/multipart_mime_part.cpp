#include "mime_parser/objects/multipart_mime_part.h"

#include <algorithm>

#include "mime_parser/codecs/characters.h"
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
      boundary_(std::move(boundary)),
      declared_(!boundary_.empty()) {}

void MultipartMimePart::AppendPreamble(std::string_view text) {
  appendWithinLimit(preamble_, text);
}

void MultipartMimePart::AppendEpilogue(std::string_view text) {
  appendWithinLimit(epilogue_, text);
}

void MultipartMimePart::NoteBoundary(std::string_view boundary) {
  if (boundary_.empty()) boundary_ = trimEnd(boundary, isBreak);
}

// The line break before a delimiter belongs to that; the first one is the header's blank line.
result_t MultipartMimePart::Write(IRandomAccessIO* io) {
  if (IsDeleted()) return oxu::sOk;
  return oxu::Guarded(tracer_, nullptr, [&] {
    AppendHeaders(headers_, *io);
    if (!preamble_.empty()) AppendToIo(lineBreak_ + preamble_, *io);
    const std::string delimiter = lineBreak_ + "--" + boundary_;
    for (const ObjectPtr<IMimeObject>& child : children_) {
      if (child->IsDeleted()) continue;
      AppendToIo(delimiter + lineBreak_, *io);
      if (const result_t result = child->Write(io); oxu::Failed(result)) return result;
    }
    // The closing delimiter of an undeclared boundary was read as the end of the last part.
    if (!declared_) return oxu::sOk;
    AppendToIo(delimiter + "--", *io);
    if (!epilogue_.empty() || !headers_.isEmpty()) AppendToIo(lineBreak_ + epilogue_, *io);
    return oxu::sOk;
  });
}

oxu::string_t MultipartMimePart::GetHeaders() {
  oxu::string_t text(headers_.toString());
  for (const ObjectPtr<IMimeObject>& child : children_) text += child->GetHeaders();
  return text;
}

bool MultipartMimePart::IsModified() {
  return IsDeleted() || std::any_of(children_.begin(), children_.end(),
                                    [](const auto& child) { return child->IsModified(); });
}

bool MultipartMimePart::IsDeleted() {
  return deleted_ || std::all_of(children_.begin(), children_.end(),
                                 [](const auto& child) { return child->IsDeleted(); });
}

result_t MultipartMimePart::CollectParts(MimeObjects* out) {
  return oxu::Guarded(tracer_, nullptr, [&] {
    for (const ObjectPtr<IMimeObject>& child : children_) CollectLeaves(child, *out);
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
