/*
 * Joins a header list and at most one body object into a message that can be written, listed by
 * its leaf parts and read or changed through numbered properties. Property reads are answered from
 * the source, the headers or a computed summary; property writes change only the headers and set
 * `modified_`. `Flush` does nothing until there is both a body and a change, so `SetBody` has to
 * come first. Once the message is deleted, writing yields no bytes and listing is refused.
 */
#include "mime_parser/objects/mime_message.h"

#include <algorithm>
#include <cstdio>

#include "mime_parser/headers/header_access.h"
#include "mime_parser/objects/mime_message_enumerator.h"
#include "mime_parser/objects/multipart_mime_part.h"
#include "mime_parser/objects/rebuild.h"
#include "oxu/runtime/time/clock.h"

namespace mime {
namespace {

// Several ids may read the same field, but the last member decides whether an id can also set it:
// `kPropertyFrom3` reads `From`, and `writeProperty` refuses it.
constexpr HeaderProperty kMessageHeaders[] = {
    {kPropertyFrom, "From", true},
    {kPropertyFrom2, "From", true},
    {kPropertyFrom3, "From", false},
    {kPropertyFrom4, "From", false},
    {kPropertyTo, "To", true},
    {kPropertyTo2, "To", false},
    {kPropertyCc, "Cc", true},
    {kPropertyCc2, "Cc", false},
    {kPropertyMessageId, "Message-ID", false},
    {kPropertyMimeVersion, "MIME-Version", false},
    {kPropertyReturnPath, "Return-Path", true},
    {kPropertySubject, "Subject", true},
};

// "Sun, 6 Nov 1994 08:49:37 GMT"
std::u16string currentTimeText() {
  static constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  // Days are looked up from 0 for Sunday, months from 1.
  const auto now = oxu::datetime::SplitTime(oxu::datetime::Current()).value();
  char text[64];
  const int size =
      std::snprintf(text, sizeof text, "%s, %d %s %d %02d:%02d:%02d GMT", kDays[now.day_of_week],
                    now.day, kMonths[now.month - 1], now.year, now.hour, now.minute, now.second);
  return {text, text + size};
}

}  // namespace

result_t MimeMessage::Write(IRandomAccessIO* io) {
  if (deleted_) return oxu::sOk;
  return oxu::Guarded(context_.tracer, nullptr, [&] {
    if (body_ && body_->IsDeleted() && headers_.getContentKind() == ContentKind::Multipart) {
      // The parts are gone, so a multipart type with its boundary would describe nothing.
      headers_.remove("Content-Type");
      headers_.addField("Content-Type", "text/plain");
    }
    AppendHeaders(headers_, *io, lineBreak_);
    // Taken before the body is written: if the size is 300 here and still 300 afterwards, the body
    // gave nothing and the blank line is added below.
    const std::uint64_t headerSize = SizeOf(*io);
    if (body_) CheckResult(body_->Write(io));
    // The blank line comes with the body, and must be there without one too.
    if (SizeOf(*io) == headerSize) AppendToIo(lineBreak_, *io);
  });
}

oxu::string_t MimeMessage::GetHeaders() {
  oxu::string_t text(headers_.toString());
  if (body_) text += body_->GetHeaders();
  return text;
}

result_t MimeMessage::SetBody(IMimeObject* body) {
  return oxu::Guarded(context_.tracer, nullptr, [&] {
    // A body that is set cannot be replaced; a second call fails.
    if (body_) oxu::ThrowCheckFailed();
    body_ = ObjectPtr<IMimeObject>(body);
  });
}

result_t MimeMessage::Flush() {
  if (!body_ || !IsModified()) return oxu::sOk;
  return Rebuild(context_, "MimeMessage", *this, *source_);
}

result_t MimeMessage::EnumerateParts(std::uint32_t, IMimePartEnumerator** out) {
  if (deleted_) return oxu::eNotSupported;
  return oxu::Guarded(context_.tracer, nullptr, [&] {
    MimeObjects parts;
    // Without a body the enumerator is still made, over no parts.
    if (body_) CollectLeaves(body_, parts);
    *out = CreateMimeMessageEnumerator(context_.tracer, std::move(parts)).relinquish();
  });
}

result_t MimeMessage::GetProperty(std::uint32_t id, oxu::variant_t* value) {
  if (!value) return oxu::eInvalidArgument;
  return PropertyAccess(context_.tracer, "MimeMessage").get(id, [&] {
    return readProperty(id, *value);
  });
}

result_t MimeMessage::SetProperty(std::uint32_t id, const oxu::variant_t* value) {
  if (!value) return oxu::eInvalidArgument;
  // The text is compared before and after, so a write that leaves it the same does not mark the
  // message as changed, while one that fails halfway does if it altered the headers.
  const std::string before = headers_.toString();
  const result_t result =
      PropertyAccess(context_.tracer, "MimeMessage")
          .set(id, *value, [&](const oxu::wstring_t& text) { return writeProperty(id, text); });
  modified_ |= headers_.toString() != before;
  return result;
}

result_t MimeMessage::readProperty(std::uint32_t id, oxu::variant_t& value) {
  switch (id) {
    case kPropertySize:
    case kPropertySize2:
      // Measured on the source, so header changes not yet written back do not count.
      return Answer(value, SizeOf(*source_));
    case kPropertyHasParts:
      return Answer(value, true);
    case kPropertySignedOrEncrypted:
      return Answer(value, isSignedOrEncrypted());
    case kPropertyName:
    case kPropertyName2:
    case kPropertyName3:
      return Answer(value, summary());
    case kPropertyOrigin:
      return Answer(value, kMimeParserOrigin);
    case kPropertyKind:
      return Answer<std::uint32_t>(value, kEmbeddedMessage);
    case kPropertyAllHeaders:
      return Answer(value, oxu::text::ToWideLossy(GetHeaders()));
  }
  const HeaderProperty* const property = FindHeaderProperty(kMessageHeaders, id);
  if (!property) return oxu::ePropertyNotFound;
  return Answer(value, GetDecodedHeaderValue(headers_, property->field));
}

result_t MimeMessage::writeProperty(std::uint32_t id, const oxu::wstring_t& text) {
  const HeaderProperty* const property = FindHeaderProperty(kMessageHeaders, id);
  if (property && property->settable) {
    SetHeaderValue(property->field, text, headers_);
  } else if (id == kPropertyNewHeader) {
    AddHeaderLine(text, headers_);
  } else {
    return oxu::ePropertyNotFound;
  }
  return oxu::sOk;
}

bool MimeMessage::isSignedOrEncrypted() {
  std::string type(headers_.valueOf("Content-Type"));
  // The search below minds case. Parameters are no part of the value, so `multipart/mixed;
  // x="/signed"` does not match.
  std::transform(type.begin(), type.end(), type.begin(), oxu::text::ToLowerAscii);
  const auto has = [&](const char* text) { return type.find(text) != type.npos; };
  return has("/signed") || has("/encrypted") || has("/x-pkcs7");
}

// Any failure becomes no value, so that `summary` and `timeText` can fall back instead of failing.
std::optional<std::u16string> MimeMessage::tryHeader(std::string_view field) {
  oxu::wstring_t value;
  if (oxu::Failed(TryGetDecodedHeaderValue(headers_, context_.tracer, field, value))) {
    return std::nullopt;
  }
  return std::u16string(value);
}

std::u16string MimeMessage::timeText() {
  const std::u16string received = tryHeader("Received").value_or(u"");
  // One semicolon with text after it marks the time: `by x; 6 Nov 1994` gives ` 6 Nov 1994`, blank
  // included. With none or several the `Date` field is used, then the clock. The count is tested
  // first, as `back()` needs a text that is not empty.
  if (std::count(received.begin(), received.end(), u';') == 1 && received.back() != u';') {
    return received.substr(received.find(u';') + 1);
  }
  const std::u16string date = tryHeader("Date").value_or(u"");
  return date.empty() ? currentTimeText() : date;
}

// Each closing bracket comes with the next piece. With only a `To` of `x` the result begins
// `[To:x][Subject:][Time:`.
oxu::wstring_t MimeMessage::summary() {
  std::u16string line = u"[From:None";
  if (const auto from = tryHeader("From")) {
    line = u"[From:" + *from;
  } else if (const auto to = tryHeader("To")) {
    line = u"[To:" + *to;
  }
  line.append(u"][Subject:").append(tryHeader("Subject").value_or(u""));
  line.append(u"][Time:").append(timeText()).append(u"]");
  return oxu::wstring_t(line);
}

}  // namespace mime
