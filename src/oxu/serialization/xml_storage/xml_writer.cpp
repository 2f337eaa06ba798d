#include "oxu/serialization/xml_storage/xml_writer.h"

#include <cstddef>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {
namespace {

class Writer {
 public:
  // All that is in an element, one below the other.
  void WriteContent(const XmlElement& element) {
    const XmlPiece* piece = element.pieces.begin();
    for (std::uint32_t index = 0;; ++index) {
      for (; piece != element.pieces.end() && piece->elements_before <= index; ++piece) {
        WritePiece(*piece);
      }
      if (index == element.elements.size()) return;
      WriteElement(element.elements[index]);
    }
  }

  string_t Take() { return std::move(text_); }

 private:
  void WriteElement(const XmlElement& element) {
    Indent();
    text_ += '<';
    text_ += element.name;
    for (const XmlAttribute& attribute : element.attributes) {
      text_ += ' ';
      text_ += attribute.name;
      text_ += "=\"";
      WriteEscaped(attribute.value);
      text_ += '"';
    }
    if (element.elements.empty() && element.pieces.empty()) {
      text_ += " />\r\n";
      return;
    }
    text_ += '>';
    if (element.elements.empty() && element.pieces.size() == 1 &&
        element.pieces[0].kind <= XmlPiece::kKeptText) {
      WriteText(element.pieces[0]);
    } else {
      text_ += "\r\n";
      ++depth_;
      WriteContent(element);
      --depth_;
      Indent();
    }
    text_ += "</";
    text_ += element.name;
    text_ += ">\r\n";
  }

  void WritePiece(const XmlPiece& piece) {
    Indent();
    switch (piece.kind) {
      case XmlPiece::kText:
      case XmlPiece::kKeptText:
        WriteText(piece);
        break;
      case XmlPiece::kCdata:
        WriteBetween("<![CDATA[", piece.content, "]]>");
        break;
      case XmlPiece::kComment:
        WriteBetween("<!--", piece.content, "-->");
        break;
      case XmlPiece::kMarkup:
        WriteBetween("<", piece.content, ">");
        break;
    }
    text_ += "\r\n";
  }

  void WriteBetween(const char* before, string_view_t content, const char* after) {
    text_ += before;
    text_ += content;
    text_ += after;
  }

  void WriteText(const XmlPiece& piece) {
    if (piece.kind == XmlPiece::kText) return WriteEscaped(piece.content);
    string_view_t text = piece.content;
    if (const char* const reference = MarkReference(text)) {
      text_ += reference;
      text.remove_prefix(3);
    }
    WriteEscaped(text, ' ' + 1);
  }

  // Characters below `first_plain` are written as references.
  void WriteEscaped(string_view_t text, unsigned char first_plain = ' ') {
    const char* written = text.begin();
    for (const char* at = written; at != text.end(); ++at) {
      const auto ch = static_cast<unsigned char>(*at);
      const char* const entity = EntityOf(*at);
      if (ch >= first_plain && !entity) continue;
      text_.append(written, at);
      written = at + 1;
      if (entity) {
        text_ += entity;
      } else {
        const char reference[] = {
            '&', '#', 'x', text::kUpperHexDigits[ch >> 4], text::kUpperHexDigits[ch & 0xF], ';'};
        text_.append(reference, sizeof reference);
      }
    }
    text_.append(written, text.end());
  }

  static const char* EntityOf(char ch) {
    switch (ch) {
      case '&':
        return "&amp;";
      case '<':
        return "&lt;";
      case '>':
        return "&gt;";
      case '"':
        return "&quot;";
      case '\'':
        return "&apos;";
      default:
        return nullptr;
    }
  }

  void Indent() { text_.append(4 * depth_, ' '); }

  string_t text_;
  std::size_t depth_ = 0;
};

}  // namespace

string_t WriteXml(const XmlElement& document) {
  Writer writer;
  writer.WriteContent(document);
  return writer.Take();
}

}  // namespace oxu
