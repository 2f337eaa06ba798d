/*
 * Reads and writes header values as wide text on top of the header list. Reading finds the field,
 * decodes its encoded words and widens the result. Writing goes the opposite way: the text becomes
 * UTF-8, is put on one line, is encoded for its field and only then reaches the list. The setters
 * first compare with the decoded present value, so that equal text does not cause a rewrite.
 */
#include "mime_parser/headers/header_access.h"

#include <algorithm>
#include <functional>

#include <oxu/runtime/text/text_convert.h>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/codecs/header_line.h"
#include "mime_parser/headers/field_text.h"
#include "oxu/runtime/trace/boundary.h"

namespace mime {
namespace {

bool isPadding(unsigned char c) { return isBlank(c) || isBreak(c); }

// With a single blank for so many that no word would have room on their line.
std::string onOneLine(std::string_view text) {
  std::string line;
  while (!text.empty()) {
    const std::string_view padding = takeWhile(text, isPadding);
    // A fold that is kept retains its length: CR, LF and a blank become three blanks on the last
    // step below.
    line += padding.size() > kLongestLine - kLongestPlainWord ? " " : padding;
    line += takeWhile(text, std::not_fn(isPadding));
  }
  std::replace_if(line.begin(), line.end(), isBreak, ' ');
  return line;
}

}  // namespace

oxu::wstring_t GetDecodedHeaderValue(HeaderList& headers, std::string_view field) {
  const std::string text = headers.find(field).text();
  return oxu::text::ToWideLossy(DecodeFieldText(field, Trim(std::string_view(text), IsSpace)));
}

result_t TryGetDecodedHeaderValue(HeaderList& headers, oxu::TracerRef tracer,
                                  std::string_view field, oxu::wstring_t& out) {
  return oxu::Guarded(tracer, nullptr, [&] { out = GetDecodedHeaderValue(headers, field); });
}

oxu::wstring_t GetHeaderParameterValue(HeaderList& headers, std::string_view field,
                                       std::string_view param) {
  return oxu::text::ToWideLossy(headers.find(field).readParam(param));
}

bool HasHeaderParameter(HeaderList& headers, std::string_view field, std::string_view param) {
  const HeaderField* const found = headers.tryFind(field);
  // A missing field is an answer here, and not an exception.
  if (!found) return false;
  const std::vector<HeaderParam> params = found->params(param);
  return std::any_of(params.begin(), params.end(),
                     [&](const HeaderParam& each) { return each.name == param; });
}

void SetHeaderValue(std::string_view field, oxu::wstring_view_t value, HeaderList& headers) {
  HeaderField* const found = headers.tryFind(field);
  if (found && GetDecodedHeaderValue(headers, field) == value) return;
  // Encoding can raise, and does so before the list is touched.
  const std::string encoded = EncodeFieldText(field, onOneLine(oxu::text::ToUtf8Lossy(value)));
  if (found) {
    found->setValue(encoded);
  } else {
    headers.addField(field, encoded);
  }
}

void SetHeaderParameterValue(std::string_view field, std::string_view param,
                             oxu::wstring_view_t value, HeaderList& headers) {
  // Only the parameter may be missing; the field has to exist already.
  HeaderField& found = headers.find(field);
  if (found.hasParam(param) && GetHeaderParameterValue(headers, field, param) == value) return;
  std::string text = onOneLine(oxu::text::ToUtf8Lossy(value));
  // The size check keeps a single quote character from counting as both ends.
  const bool enclosed = text.size() >= 2 && text.front() == '"' && text.back() == '"';
  if (enclosed) text = text.substr(1, text.size() - 2);
  const std::string encoded = EncodeParameterText(param, text);
  // With the outer quotes back on, setParam writes the value quoted even if it could stand bare.
  found.setParam(param, enclosed ? '"' + encoded + '"' : encoded);
}

void AddHeaderLine(oxu::wstring_view_t line, HeaderList& headers) {
  const oxu::string_t narrow = oxu::text::ToUtf8Lossy(line);
  const std::string_view text = narrow;
  // The first colon ends the name, so later ones belong to the value.
  const std::size_t colon = text.find(':');
  if (colon == text.npos) oxu::ThrowCheckFailed();

  const std::string_view name = Trim(text.substr(0, colon), isPadding);
  if (name.empty() || !consistsOf(name, isVisible)) oxu::ThrowCheckFailed();
  const std::string value = onOneLine(Trim(text.substr(colon + 1), isPadding));
  // Adds a line without looking for a field of the same name.
  headers.addField(name, EncodeFieldText(name, value));
}

void AppendHeaders(const HeaderList& headers, IRandomAccessIO& io, std::string_view blankLine) {
  std::string text = headers.toString();
  // A last CR followed by a blank line of "\n" would read as one line break, and the header would
  // not end. The extra LF completes the first break and leaves the blank line intact.
  if (text.ends_with('\r') && blankLine.ends_with('\n')) text += '\n';
  AppendToIo(text, io);
}

}  // namespace mime
