// An XML document in memory, as plain values.
#pragma once

#include <cstddef>
#include <cstdint>

#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/text/text_convert.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

template <class T>
using XmlList = vector_t<T, types::ProcessHeap>;

// From 1; 0 for what was not read from a text.
struct XmlPosition {
  std::uint32_t line = 0;
  std::uint32_t column = 0;
};

struct XmlAttribute {
  compact_string_t name;
  compact_string_t value;
  XmlPosition position;
};

// What stands between the elements.
struct XmlPiece {
  enum Kind : std::uint8_t {
    kText,
    kKeptText,  // text whose loose blanks count too
    kCdata,
    kComment,
    kMarkup,  // a declaration or an instruction: all that is between "<" and ">"
  };

  Kind kind = kText;
  std::uint32_t elements_before = 0;
  compact_string_t content;

  bool IsText() const { return kind <= kCdata; }
};

// The document is one too, without a name, around the root element.
struct XmlElement {
  compact_string_t name;
  XmlPosition position;
  XmlList<XmlAttribute> attributes;
  XmlList<XmlElement> elements;
  XmlList<XmlPiece> pieces;  // as they stand
};

// Whether a text has blanks that readers take away: around it, or more than one between words.
inline bool HasLooseBlanks(string_view_t text) {
  return text.starts_with(' ') || text.ends_with(' ') || text.contains("  ");
}

// How to write the mark of the byte order that a text begins with, and that readers take for a
// blank. Null when it begins with none.
inline const char* MarkReference(string_view_t text) {
  if (text.starts_with("\xEF\xBB\xBF")) return "&#xFEFF;";
  if (text.starts_with("\xEF\xBF\xBE")) return "&#xFFFE;";
  return text.starts_with("\xEF\xBF\xBF") ? "&#xFFFF;" : nullptr;
}

// How much of a text is UTF-8. A document must hold nothing else, or it can't be read again.
inline std::size_t Utf8Length(string_view_t text) {
  return text::detail::MeasureText<text::Utf8CharConverter, text::Utf16CharConverter>(text).read;
}

// How deep elements may nest: code that goes down the tree calls itself for each level.
inline constexpr int kMaxXmlDepth = 1000;

}  // namespace oxu
