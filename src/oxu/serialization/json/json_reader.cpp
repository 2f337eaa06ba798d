/*
 * Parses one JSON value from a stream by recursive descent, with one character of lookahead over a
 * refilled buffer. ReadValue chooses by the first character and calls ReadObject or ReadArray,
 * which call it again for their items. Unfinished lists share one stack of cells, and strings
 * share one text buffer, so a string's view must be used up before anything more is read. Errors
 * leave as exceptions that carry the line.
 */
#include "oxu/serialization/json/json_reader.h"

#include <array>
#include <charconv>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/result.h>
#include <oxu/runtime/text/text_convert.h>

namespace oxu {
namespace {

enum CharClass : std::uint8_t {
  kBlank = 1,
  kControl = 2,  // blanks other than " " are too
  kQuoteOrBackslash = 4,
  kEndsWord = 8,
};

constexpr std::array<std::uint8_t, 256> kClasses = [] {
  std::array<std::uint8_t, 256> classes{};
  for (int ch = 0; ch < ' '; ++ch) classes[ch] = kControl;
  // Adds to the control class set just before, so tab, newline and return keep both. That is why a
  // raw newline inside a string is refused, while between values it is skipped.
  for (const char ch : {' ', '\t', '\n', '\r'}) classes[ch] |= kBlank | kEndsWord;
  for (const char ch : {'{', '}', '[', ']', ','}) classes[ch] = kEndsWord;
  classes['"'] = classes['\\'] = kQuoteOrBackslash;
  return classes;
}();

constexpr bool Is(char ch, int classes) {
  // Without the cast, bytes from 0x80 up could become negative indexes. They have no class, so
  // UTF-8 passes through as ordinary text.
  return (kClasses[static_cast<unsigned char>(ch)] & classes) != 0;
}

class Reader {
 public:
  explicit Reader(IIO& stream) : stream_(stream) {}

  // `depth` counts each value, and each array and object once more.
  JsonValue ReadValue(int depth) {
    // A list costs two steps, one here and one in its own method, hence the doubled limit. The
    // 1500th nested array reaches 3000 and passes; a value inside it would be 3001.
    CheckDepth(++depth);
    SkipBlanks();
    JsonValue value;
    switch (Peek()) {
      case '"':
        ++at_;
        value = JsonValue(JsonText{ReadString(), true});
        break;
      case '{':
        ++at_;
        value = ReadObject(depth);
        break;
      case '[':
        ++at_;
        value = ReadArray(depth);
        break;
      case ',':
      case ':':
      case '>':
      case ']':
      case '}':
      case '=':
        Fail(eMediaError);
      default:
        value = ReadWord();
    }
    // Lets EndsWith find the comma or bracket at once.
    SkipBlanks();
    return value;
  }

 private:
  // Lists collect so many cells before they take them.
  static constexpr std::size_t kBatch = 1024;

  [[noreturn]] void Fail(result_t result) const {
    throw ResultCodeException(result, "Line " + std::to_string(line_));
  }

  void CheckDepth(int depth) const {
    if (depth > 2 * kMaxJsonDepth) Fail(eMediaError);
  }

  // Answers false at the end of the text. A stream is left not far behind a short document; with a
  // long one, small reads would take as long as all the rest.
  bool Fill() {
    if (at_ != end_) return true;
    // The first 4096 bytes come in pieces of at most 512; after that the whole buffer is asked
    // for.
    const std::uint32_t size = read_before_ < 4096 ? 512 : sizeof buffer_;
    std::uint32_t read = 0;
    ThrowIfFailed(stream_.Read(buffer_, size, &read));
    // A stream that claims more than was asked for would put end_ outside the buffer.
    if (read > size) Fail(eUnexpected);
    read_before_ += read;
    // Overwrites the old contents, so views into the buffer end here.
    at_ = buffer_;
    end_ = buffer_ + read;
    return read != 0;
  }

  char Peek() {
    if (!Fill()) Fail(eInvalidState);
    return *at_;
  }

  char Get() {
    const char ch = Peek();
    ++at_;
    return ch;
  }

  void SkipBlanks() {
    for (; Fill() && Is(*at_, kBlank); ++at_) line_ += *at_ == '\n';
  }

  JsonValue ReadObject(int depth) {
    CheckDepth(++depth);
    JsonValue object(JsonValue::kObject);
    // An index and not a pointer, because nested lists push onto the same vector and may move it.
    // They remove their own cells before they return.
    const std::size_t first = cells_.size();
    for (;;) {
      SkipBlanks();
      const char start = Get();
      if (start == '}') break;
      if (start != '"') Fail(eMediaError);
      cells_.emplace_back(JsonText{ReadString(), true});
      SkipBlanks();
      if (!Fill() || *at_ != ':') Fail(eUnexpected);
      ++at_;
      cells_.push_back(ReadValue(depth));
      if (EndsWith('}')) break;
      // Keys and values alternate, and here the last pair is complete, so a batch never splits
      // one: 1024 cells are 512 members.
      if (cells_.size() - first >= kBatch) MoveCells(first, object);
    }
    MoveCells(first, object);
    return object;
  }

  JsonValue ReadArray(int depth) {
    CheckDepth(++depth);
    JsonValue array(JsonValue::kArray);
    const std::size_t first = cells_.size();
    for (;;) {
      SkipBlanks();
      // Covers both the empty array and a comma before the bracket. A comma without an item in
      // front still fails in ReadValue.
      if (Peek() != ']') cells_.push_back(ReadValue(depth));
      if (EndsWith(']')) break;
      if (cells_.size() - first >= kBatch) MoveCells(first, array);
    }
    MoveCells(first, array);
    return array;
  }

  // After an item: false for a comma.
  bool EndsWith(char end) {
    const char ch = Get();
    if (ch != end && ch != ',') Fail(eMediaError);
    return ch == end;
  }

  void MoveCells(std::size_t first, JsonValue& list) {
    list.TakeCells(cells_.data() + first, cells_.size() - first);
    cells_.resize(first);
  }

  JsonValue ReadWord() {
    text_.clear();
    bool escapes = false;  // a quote after a backslash doesn't end the word
    while (Fill() && !Is(*at_, kEndsWord)) {
      const char ch = *at_;
      // Blanks have already ended the loop, so this meets only the other control characters.
      if (Is(ch, kControl)) Fail(eMediaError);
      if (ch == '"' && !escapes) break;
      escapes = ch == '\\' && !escapes;
      text_ += ch;
      ++at_;
    }
    // Only null is recognized; numbers, true and false stay text, marked as not quoted.
    if (text_ == "null") return {};
    return JsonValue(JsonText{text_, false});
  }

  // After its opening quote. The text is good until the next call.
  string_view_t ReadString() {
    text_.clear();
    bool has_escapes = false;
    for (;;) {
      if (!Fill()) Fail(eMediaError);
      const char* const start = at_;
      while (at_ != end_ && !Is(*at_, kControl | kQuoteOrBackslash)) ++at_;
      const string_view_t plain(start, at_);
      if (at_ == end_) {
        // Must be saved before Fill overwrites the buffer.
        text_ += plain;
        continue;
      }
      const char ch = *at_++;
      if (Is(ch, kControl)) Fail(eMediaError);
      if (ch == '"') {
        // Nothing was saved, so the string had no escapes and lies whole in the buffer; it is
        // returned without a copy.
        if (text_.empty()) return plain;
        text_ += plain;
        return has_escapes ? Unescape() : string_view_t(text_);
      }
      // With the character that it escapes.
      has_escapes = true;
      text_ += plain;
      text_ += ch;
      if (!Fill()) Fail(eMediaError);
      // Taken now, so that an escaped quote doesn't end the string and an escaped backslash
      // doesn't start another escape.
      if (Is(*at_, kQuoteOrBackslash)) text_ += *at_++;
    }
  }

  // Replaces the escapes in the text, which get shorter by that.
  string_view_t Unescape() {
    const char* at = text_.data();
    const char* const end = at + text_.size();
    char* out = text_.data();
    while (at != end) {
      if (*at != '\\') {
        *out++ = *at++;
        continue;
      }
      ++at;
      constexpr std::string_view kNames = "\"/\\bfnrt";
      const std::size_t index = at == end ? kNames.npos : kNames.find(*at);
      if (index != kNames.npos) {
        *out++ = "\"/\\\b\f\n\r\t"[index];
        ++at;
      } else if (at != end && *at == 'u') {
        char16_t units[2] = {ReadUnit(++at, end)};
        at += 4;
        char32_t code_point = units[0];
        if (units[0] >> 10 == 0xD800 >> 10 && end - at >= 6 && at[0] == '\\' && at[1] == 'u') {
          units[1] = ReadUnit(at + 2, end);
          if (text::Utf16CharConverter::Decode(units, units + 2, &code_point) == 2) at += 6;
        }
        out += text::Utf8CharConverter::Encode(code_point, out);
      } else {
        Fail(eMediaError);
      }
    }
    return {text_.data(), out};
  }

  // Four hexadecimal digits.
  char16_t ReadUnit(const char* at, const char* end) const {
    std::uint16_t unit = 0;
    // Checking where parsing stopped refuses partial matches: "12G4" stops after two digits.
    if (end - at < 4 || std::from_chars(at, at + 4, unit, 16).ptr != at + 4) Fail(eUnexpected);
    return unit;
  }

  IIO& stream_;
  std::uint64_t read_before_ = 0;  // from the stream, in bytes
  char buffer_[16 * 1024];
  // Equal to end_ at the start, so the first Fill reads from the stream.
  const char* at_ = buffer_;
  const char* end_ = buffer_;
  std::uint64_t line_ = 1;  // no value goes over its end
  std::string text_;
  std::vector<JsonValue> cells_;  // of the lists that are being read
};

}  // namespace

// The reader's buffer goes with it, including bytes read beyond the value, so a second call on the
// stream doesn't continue right behind the first value.
JsonValue ReadJson(IIO& stream) { return Reader(stream).ReadValue(0); }

}  // namespace oxu
