/*
 * Turns a JSON value into text in one recursive pass that appends to a single string. Words go out
 * as they are, strings are escaped, and lists call back for their items with a deeper indentation.
 * Two options shape the result: a layout of 0 or more breaks lines around brackets, an indent of 0
 * or more adds spaces.
 */
#include "oxu/serialization/json/json_writer.h"

#include <utility>

#include <oxu/runtime/text/ascii.h>

namespace oxu {
namespace {

class Writer {
 public:
  // options_ is declared before separator_, so IsSpaced() can already read it here.
  explicit Writer(const JsonWriteOptions& options)
      : options_(options),
        separator_(options.arrow_separator ? (IsSpaced() ? " => " : "=>")
                                           : (IsSpaced() ? ": " : ":")) {}

  // With `begins_line`, an array or object begins on a line of its own. Its items are indented from
  // `indentation` on.
  void Write(const JsonValue& value, bool begins_line, std::int64_t indentation) {
    switch (value.kind()) {
      case JsonValue::kNull:
        text_ += "null";
        break;
      case JsonValue::kWord:
        text_ += value.text();
        break;
      case JsonValue::kString:
        WriteString(value.text());
        break;
      case JsonValue::kArray:
      case JsonValue::kObject:
        WriteList(value, begins_line, indentation);
        break;
    }
  }

  string_t Take() { return std::move(text_); }

 private:
  bool IsSpaced() const { return options_.indent >= 0; }

  void WriteList(const JsonValue& list, bool begins_line, std::int64_t indentation) {
    const bool is_object = list.kind() == JsonValue::kObject;
    const bool has_lines = options_.layout >= 0;
    if (has_lines && begins_line) BreakLine(indentation);
    text_ += is_object ? '{' : '[';
    if (has_lines) {
      text_ += '\n';
    } else if (IsSpaced()) {
      text_ += ' ';
    }

    // With layout 4 and indent 2, the items of a root object stand at 2, and a list among them
    // gets 6 for its brackets and 8 for its items.
    const std::int64_t inner = indentation + (IsSpaced() ? options_.indent : 0);
    const std::int64_t extra = is_object && has_lines ? options_.layout : 0;
    for (std::size_t index = 0; index < list.count(); ++index) {
      if (index != 0) text_ += ',';
      // Items break lines whenever they are indented, even with a negative layout.
      if (inner > 0) {
        if (index != 0) text_ += '\n';
        text_.append(inner, ' ');
      } else if (index != 0 && IsSpaced()) {
        text_ += ' ';
      }
      if (is_object) {
        WriteString(list.name(index));
        text_ += separator_;
      }
      // The first member of an object keeps its opening bracket on the name's line.
      Write(list[index], is_object && index != 0, inner + extra);
    }

    if (has_lines) {
      BreakLine(indentation);
    } else if (IsSpaced()) {
      text_ += ' ';
    }
    text_ += is_object ? '}' : ']';
  }

  void BreakLine(std::int64_t indentation) {
    text_ += '\n';
    text_.append(indentation, ' ');
  }

  void WriteString(string_view_t string) {
    text_ += '"';
    const char* written = string.begin();
    for (const char* at = written; at != string.end(); ++at) {
      // The unsigned type keeps UTF-8 bytes from 0x80 up out of the escapes; as negative chars
      // they would count as below a space.
      const auto ch = static_cast<unsigned char>(*at);
      if (ch >= ' ' && ch != '"' && ch != '/' && ch != '\\') continue;
      text_.append(written, at);
      written = at + 1;
      WriteEscape(ch);
    }
    text_.append(written, string.end());
    text_ += '"';
  }

  void WriteEscape(unsigned char ch) {
    constexpr char kNames[] = "\0\0\0\0\0\0\0\0btn\0fr";
    text_ += '\\';
    if (ch >= ' ') {
      text_ += static_cast<char>(ch);
    } else if (ch < sizeof kNames && kNames[ch] != 0) {
      text_ += kNames[ch];
    } else {
      text_ += "u00";
      text_ += text::kUpperHexDigits[ch >> 4];
      text_ += text::kUpperHexDigits[ch & 0xF];
    }
  }

  const JsonWriteOptions options_;
  const char* const separator_;
  string_t text_;
};

}  // namespace

string_t WriteJson(const JsonValue& value, const JsonWriteOptions& options) {
  Writer writer(options);
  writer.Write(value, false, 0);
  return writer.Take();
}

}  // namespace oxu
