/*
 * Keeps an XML tree together with the place that it is saved to. Create or Parse fills the tree,
 * Save writes all of it as text and hands that to the target by its kind, and the destructor saves
 * what is still marked as changed.
 */
#include "oxu/serialization/xml_storage/xml_document.h"

#include <algorithm>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/text_convert.h>

#include "oxu/runtime/trace/boundary.h"
#include "oxu/serialization/storage/stream_content.h"
#include "oxu/serialization/xml_storage/xml_reader.h"
#include "oxu/serialization/xml_storage/xml_writer.h"
#include "platform/files/whole_file.h"

namespace oxu {
namespace {

bool IsNameCharacter(char ch) {
  // Bytes from 0x80 on are negative here. They pass one by one, so ToXmlName still has to check
  // that together they form UTF-8.
  return text::IsLetterOrDigit(ch) || ch == '-' || ch == '.' || ch == ':' || ch == '_' ||
         static_cast<signed char>(ch) < 0;
}

struct Saver {
  result_t operator()(std::monostate) const { return eUnspecified; }
  result_t operator()(wstring_t* string) const {
    return text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(text, *string);
  }
  result_t operator()(const ObjectPtr<IIO>& stream) const {
    const result_t result = ReplaceContent(*stream, text);
    // sFalse does not count as a failure, so Save would clear is_changed if it were passed on.
    if (result == sFalse) ThrowCheckFailed();
    return result;
  }
  result_t operator()(const wstring_t& path) const {
    return Win32ErrorToResult(
        platform::ReplaceFile(std::u16string_view(path), std::string_view(text)));
  }

  string_view_t text;
};

}  // namespace

XmlDocument::~XmlDocument() {
  if (!is_changed || read_only || std::holds_alternative<std::monostate>(target_)) return;
  Guarded(tracer, "XML storage:", [&] { ThrowIfFailed(Save()); });
}

void XmlDocument::Create(string_view_t root_name) {
  content_.elements.emplace_back().name = ToXmlName(root_name);
  is_changed = true;
}

void XmlDocument::Parse(string_view_t text) { content_ = ReadXml(text); }

result_t XmlDocument::Save() {
  if (read_only) return sOk;
  const result_t result = std::visit(Saver{WriteXml(content_)}, target_);
  // After a failure the mark stays, so that a later Save or the destructor tries again.
  if (Succeeded(result)) is_changed = false;
  return result;
}

compact_string_t ToXmlName(string_view_t name) {
  if (!std::all_of(name.begin(), name.end(), IsNameCharacter) || Utf8Length(name) != name.size()) {
    throw InvalidArgumentException("An XML name can't hold this character");
  }
  compact_string_t result;
  // "2nd" becomes "item_2nd", and an empty name, which passes the check above, becomes "item_".
  if (name.empty() || !text::IsLetter(name[0])) result = "item_";
  result.append(name);
  return result;
}

}  // namespace oxu
