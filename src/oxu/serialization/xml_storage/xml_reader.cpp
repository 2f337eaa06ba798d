#include "oxu/serialization/xml_storage/xml_reader.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include <tinyxml.h>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/text_convert.h>

#include "oxu/serialization/storage/name_index.h"
#include "oxu/serialization/xml_storage/byte_char_converter.h"

namespace oxu {
namespace {

struct SyntaxError {
  int id;                             // TinyXML's
  const char* at;                     // where in the text
  const char* description = nullptr;  // null for TinyXML's own
};

std::uint32_t KindOf(int error_id) {
  switch (error_id) {
    case TiXmlBase::TIXML_ERROR_PARSING_DECLARATION:
      return kXmlBadDeclaration;
    case TiXmlBase::TIXML_ERROR_PARSING_ELEMENT:
      return kXmlBadElement;
    case TiXmlBase::TIXML_ERROR_FAILED_TO_READ_ELEMENT_NAME:
      return kXmlBadElementName;
    case TiXmlBase::TIXML_ERROR_READING_ELEMENT_VALUE:
      return kXmlBadElementValue;
    case TiXmlBase::TIXML_ERROR_READING_ATTRIBUTES:
      return kXmlBadAttribute;
    case TiXmlBase::TIXML_ERROR_PARSING_EMPTY:
      return kXmlBadEmptyTag;
    case TiXmlBase::TIXML_ERROR_READING_END_TAG:
      return kXmlBadEndTag;
    case TiXmlBase::TIXML_ERROR_PARSING_COMMENT:
      return kXmlBadComment;
    case TiXmlBase::TIXML_ERROR_PARSING_CDATA:
      return kXmlBadCdata;
    case TiXmlBase::TIXML_ERROR_DOCUMENT_EMPTY:
      return kXmlEmptyDocument;
    default:
      return kXmlError;
  }
}

bool IsLetterOrBeyondAscii(char ch) {
  return text::IsLetter(ch) || static_cast<signed char>(ch) < 0;
}

bool IsNameStart(char ch) { return IsLetterOrBeyondAscii(ch) || ch == '_'; }

bool IsNamePart(char ch) {
  return IsNameStart(ch) || text::IsDigit(ch) || ch == '-' || ch == '.' || ch == ':';
}

// Whether the ampersand that a text begins with is that of a reference which TinyXML knows.
bool IsReference(string_view_t text) {
  for (const char* start : {"&#", "&amp;", "&lt;", "&gt;", "&quot;", "&apos;"}) {
    if (text.starts_with(start)) return true;
  }
  return false;
}

// TinyXML drops any other ampersand. Those who write "R&D" mean it.
std::string WithAmpersandsEscaped(string_view_t text) {
  std::string escaped;
  for (std::size_t at = 0; at < text.size(); ++at) {
    escaped += text[at];
    if (text[at] == '&' && !IsReference(text.substr(at))) escaped += "amp;";
  }
  return escaped;
}

// Documents are saved in UTF-8, whatever they were declared to be.
void DeclareUtf8(XmlElement& document) {
  if (document.pieces.empty() || document.pieces[0].kind != XmlPiece::kMarkup) return;
  std::string markup(std::string_view(document.pieces[0].content));
  if (!markup.starts_with("?xml") || !text::IsSpace(markup[4])) return;
  const std::size_t open = markup.find_first_of("\"'", markup.find("encoding"));
  const std::size_t close = open == markup.npos ? open : markup.find(markup[open], open + 1);
  if (close == markup.npos) return;
  const std::string encoding = markup.substr(open + 1, close - open - 1);
  if (encoding != "utf-8")
    document.pieces[0].content = markup.replace(open + 1, encoding.size(), "UTF-8");
}

// Tells lines and columns of ever later places in a text. A tab reaches to the next column after a
// multiple of 4.
class PositionCounter {
 public:
  explicit PositionCounter(const char* text) : at_(text) {}

  XmlPosition Of(const char* place) {
    for (; at_ < place; ++at_) {
      while (place - at_ > 8 && AreEightPlain(at_)) {  // nearly always, so it pays to look
        at_ += 8;
        column_ += 8;
      }
      if (*at_ == '\n' || *at_ == '\r') {
        const bool is_pair = *at_ == '\r' && at_[1] == '\n';
        if (is_pair) ++at_;
        ++line_;
        column_ = 0;
      } else if (*at_ == '\t') {
        column_ = (column_ / 4 + 1) * 4;
      } else if ((*at_ & 0xC0) != 0x80) {  // the first byte of a character
        ++column_;
      }
    }
    return {line_ + 1, column_ + 1};
  }

 private:
  // Whether each of the next eight bytes is a character, and none controls anything.
  static bool AreEightPlain(const char* text) {
    constexpr std::uint64_t kOnes = 0x0101010101010101;
    std::uint64_t bytes;
    std::memcpy(&bytes, text, sizeof bytes);
    return ((bytes | (bytes - ' ' * kOnes)) & 0x80 * kOnes) == 0;
  }

  const char* at_;
  std::uint32_t line_ = 0;
  std::uint32_t column_ = 0;
};

// TinyXML reads attributes and texts, with all that they may contain. How elements nest is followed
// here: the library calls itself for each level, and compares each attribute with all others.
class Reader {
 public:
  explicit Reader(string_view_t text) : at_(text.begin()), end_(text.end()), positions_(at_) {
    attribute_.SetDocument(&errors_);
    if (text.starts_with("\xEF\xBB\xBF")) at_ += 3;
  }

  XmlElement Read() {
    XmlElement document;
    open_.push_back(&document);
    while (SkipBlanks(), at_ != end_) {
      if (*at_ != '<') {
        if (IsOutside()) break;
        ReadText();
      } else if (at_[1] == '/') {
        if (IsOutside()) break;
        CloseElement();
      } else if (IsNameStart(at_[1])) {
        OpenElement();
      } else if (StartsWith("<!--")) {
        ReadPiece(XmlPiece::kComment, 4, "-->", TiXmlBase::TIXML_ERROR_PARSING_COMMENT);
      } else if (StartsWith("<![CDATA[")) {
        ReadPiece(XmlPiece::kCdata, 9, "]]>", TiXmlBase::TIXML_ERROR_PARSING_CDATA);
      } else {
        ReadMarkup();
      }
    }
    if (!IsOutside()) Fail(TiXmlBase::TIXML_ERROR_READING_ELEMENT_VALUE);
    if (document.elements.empty()) Fail(TiXmlBase::TIXML_ERROR_DOCUMENT_EMPTY);
    DeclareUtf8(document);
    return document;
  }

 private:
  [[noreturn]] void Fail(int id, const char* description = nullptr) {
    throw SyntaxError{id, at_, description};
  }

  bool IsOutside() const { return open_.size() == 1; }

  void SkipBlanks() {
    while (text::IsSpace(*at_)) ++at_;
  }

  bool StartsWith(const char* text) const {
    return std::strncmp(at_, text, std::strlen(text)) == 0;
  }

  compact_string_t ReadName() {
    const char* const name = at_;
    while (IsNamePart(*at_)) ++at_;
    return {name, static_cast<std::size_t>(at_ - name)};
  }

  void OpenElement() {
    if (open_.size() > kMaxXmlDepth) Fail(TiXmlBase::TIXML_ERROR, "Elements nest too deep.");
    XmlList<XmlElement>& siblings = open_.back()->elements;
    if (siblings.empty()) siblings.reserve(1);  // many elements have a single one
    XmlElement& element = siblings.emplace_back();
    element.position = positions_.Of(at_);
    ++at_;
    element.name = ReadName();
    ++elements_;
    for (;;) {
      SkipBlanks();
      if (at_ == end_) Fail(TiXmlBase::TIXML_ERROR_READING_ATTRIBUTES);
      if (*at_ == '>') {
        ++at_;
        open_.push_back(&element);
        break;
      }
      if (*at_ == '/') {
        if (*++at_ != '>') Fail(TiXmlBase::TIXML_ERROR_PARSING_EMPTY);
        ++at_;
        break;
      }
      if (element.attributes.empty()) element.attributes.reserve(likely_attributes_);
      ReadAttribute(element.attributes);
    }
    likely_attributes_ = std::clamp<std::size_t>(element.attributes.size(), 1, 16);
  }

  // Into its place in the list at once: moving it there would take longer than reading it.
  void ReadAttribute(XmlList<XmlAttribute>& attributes) {
    const std::size_t before = attributes.size();
    XmlAttribute& attribute = attributes.emplace_back();
    const char* const next = ParseAttribute(attribute);
    if (names_.Find(attribute.name, elements_, before, [&](std::size_t index) {
          return string_view_t(attributes[index].name);
        }) != npos) {
      Fail(TiXmlBase::TIXML_ERROR_PARSING_ELEMENT);
    }
    attribute.position = positions_.Of(at_);
    at_ = next;
  }

  // Answers where the attribute ends. Nearly all are name="value" without references, for which the
  // library is not needed.
  const char* ParseAttribute(XmlAttribute& attribute) {
    const char* name_end = at_;
    while (IsNamePart(*name_end)) ++name_end;
    const char* open = name_end;
    while (text::IsSpace(*open)) ++open;
    const bool has_value = IsNameStart(*at_) && *open == '=';
    if (has_value) {
      do ++open;
      while (text::IsSpace(*open));
    }
    const bool is_quoted = has_value && (*open == '"' || *open == '\'');
    const char* const close = is_quoted ? std::strchr(open + 1, *open) : nullptr;
    if (!close || close + 1 == end_) return ParseWithLibrary(at_, attribute);

    const string_view_t value(open + 1, close - open - 1);
    if (value.contains('&')) {
      // Under another name: the library takes a mark of the byte order before one for a blank.
      const string_view_t quoted(open, close + 1 - open);
      ParseWithLibrary(("a=" + WithAmpersandsEscaped(quoted) + ' ').c_str(), attribute);
    } else {
      attribute.value.assign(value);
    }
    attribute.name.assign(at_, name_end - at_);
    return close + 1;
  }

  const char* ParseWithLibrary(const char* text, XmlAttribute& attribute) {
    errors_.ClearError();
    const char* const next = attribute_.Parse(text, nullptr, TIXML_ENCODING_UTF8);
    if (!next) Fail(errors_.Error() ? errors_.ErrorId() : TiXmlBase::TIXML_ERROR_PARSING_ELEMENT);
    CheckReferences(attribute_.ValueStr());
    attribute.name = attribute_.NameTStr();
    attribute.value = attribute_.ValueStr();
    return next;
  }

  void CloseElement() {
    at_ += 2;
    if (ReadName() != open_.back()->name) Fail(TiXmlBase::TIXML_ERROR_READING_END_TAG);
    SkipBlanks();
    if (*at_ != '>') Fail(TiXmlBase::TIXML_ERROR_READING_END_TAG);
    ++at_;
    open_.pop_back();
  }

  void ReadText() {
    TiXmlText text("");
    const char* const next = std::strchr(at_, '<');
    if (!next ||
        !text.Parse(
            (WithAmpersandsEscaped({at_, static_cast<std::size_t>(next - at_)}) + "< ").c_str(),
            nullptr, TIXML_ENCODING_UTF8)) {
      Fail(TiXmlBase::TIXML_ERROR_READING_ELEMENT_VALUE);
    }
    const string_view_t content(text.ValueStr());
    CheckReferences(content);
    // Loose blanks and a mark of the byte order that are left were written as references.
    if (!content.empty()) {
      AddPiece(
          HasLooseBlanks(content) || MarkReference(content) ? XmlPiece::kKeptText : XmlPiece::kText,
          compact_string_t(content));
    }
    at_ = next;
  }

  // The text can hold references to characters that there aren't.
  void CheckReferences(string_view_t content) {
    if (Utf8Length(content) != content.size()) Fail(TiXmlBase::TIXML_ERROR);
  }

  void ReadPiece(XmlPiece::Kind kind, std::size_t start_length, const char* end, int error) {
    const char* const content = at_ + start_length;
    const char* const found = std::strstr(content, end);
    if (!found) Fail(error);
    AddPiece(kind, {content, static_cast<std::size_t>(found - content)});
    at_ = found + std::strlen(end);
  }

  // Up to the next ">": of an instruction the one of "?>", if it has that, and of a document type
  // with brackets the one behind them.
  void ReadMarkup() {
    const char* end = std::strpbrk(at_, "[>");
    if (at_[1] == '!' && end && *end == '[') {
      do {
        end = std::strchr(end, ']');
        while (end && text::IsSpace(*++end)) {
        }
      } while (end && *end != '>');
    } else {
      const char* const closing = at_[1] == '?' ? FindInstructionEnd() : nullptr;
      end = closing ? closing + 1 : std::strchr(at_, '>');
    }
    if (!end) Fail(TiXmlBase::TIXML_ERROR_PARSING_UNKNOWN);
    AddPiece(XmlPiece::kMarkup, {at_ + 1, static_cast<std::size_t>(end - at_ - 1)});
    at_ = end + 1;
  }

  // Looks no further again where there is none.
  const char* FindInstructionEnd() {
    if (instruction_end_ && instruction_end_ < at_ + 2) {
      instruction_end_ = std::strstr(at_ + 2, "?>");
    }
    return instruction_end_;
  }

  void AddPiece(XmlPiece::Kind kind, compact_string_t content) {
    XmlElement& parent = *open_.back();
    const auto elements_before = static_cast<std::uint32_t>(parent.elements.size());
    parent.pieces.push_back({kind, elements_before, std::move(content)});
  }

  const char* at_;
  const char* const end_;              // where the terminator stands
  const char* instruction_end_ = at_;  // the next one, null behind the last
  PositionCounter positions_;
  std::vector<XmlElement*> open_;  // the document, and below it the elements that have yet to end
  NameIndex names_;                // of the attributes of the last element
  std::uint32_t elements_ = 0;
  std::size_t likely_attributes_ = 1;  // as many as the last element has
  TiXmlDocument errors_;
  TiXmlAttribute attribute_;
};

// Whether the text says that each of its bytes is one character.
bool IsLatin1(string_view_t text) {
  TiXmlDeclaration declaration;
  declaration.Parse(text.data(), nullptr, TIXML_ENCODING_UNKNOWN);
  std::string encoding = declaration.Encoding();
  std::transform(encoding.begin(), encoding.end(), encoding.begin(), text::ToLowerAscii);
  return encoding == "iso-8859-1";
}

string_view_t WithoutPadding(string_view_t text) {
  std::size_t size = text.size();
  while (size != 0 && text[size - 1] == '\0') --size;
  return {text.data(), size};
}

}  // namespace

XmlElement ReadXml(string_view_t padded) {
  const string_view_t text = WithoutPadding(padded);
  const std::size_t valid = Utf8Length(text);
  if (valid != text.size() && IsLatin1(text)) {
    string_t converted;
    ThrowIfFailed(text::ConvertEx<ByteCharConverter, text::Utf8CharConverter>(text, converted));
    XmlElement document = ReadXml(converted);
    document.pieces.erase(document.pieces.begin());  // the declaration, which no longer holds
    DeclareUtf8(document);                           // a second one would take its place
    return document;
  }

  try {
    if (valid != text.size()) {
      throw SyntaxError{TiXmlBase::TIXML_ERROR, text.data() + valid,
                        "The text is not valid UTF-8."};
    }
    if (const std::size_t terminator = text.find('\0'); terminator != npos) {
      throw SyntaxError{TiXmlBase::TIXML_ERROR_EMBEDDED_NULL, text.data() + terminator};
    }
    return Reader(text).Read();
  } catch (const SyntaxError& caught) {
    TiXmlDocument library;
    library.SetError(caught.id, nullptr, nullptr, TIXML_ENCODING_UNKNOWN);
    const char* const description = caught.description ? caught.description : library.ErrorDesc();
    const XmlPosition position = PositionCounter(text.data()).Of(caught.at);
    throw XmlReadException(eMediaError, {.description = text::ToWideLossy(description),
                                         .line = position.line,
                                         .column = position.column,
                                         .kind = KindOf(caught.id)});
  }
}

}  // namespace oxu
