#include "mime_parser/codecs/header_line.h"

#include <charconv>
#include <functional>
#include <optional>
#include <stdexcept>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/base64.h>

#include "mime_parser/codecs/base64.h"
#include "mime_parser/codecs/characters.h"

namespace mime {
namespace {

struct EncodedWord {
  bool base64;
  std::string_view text;
};

void requireItem(std::string_view operation, std::string_view text) {
  if (!text.empty() && consistsOf(text, IsSpace)) throw EncodeDecodeParseException(operation, text);
}

bool isCharsetByte(unsigned char c) {
  return c != ' ' && !isControl(c) &&
         std::string_view("()<>@,;:\"/[]?.=").find(static_cast<char>(c)) == std::string_view::npos;
}

std::optional<EncodedWord> takeEncodedWord(std::string_view& text) {
  std::string_view rest = text;
  if (!take(rest, "=?") || takeWhile(rest, isCharsetByte).empty()) return std::nullopt;
  const bool base64 = take(rest, "?B?") || take(rest, "?b?");
  if (!base64 && !take(rest, "?Q?") && !take(rest, "?q?")) return std::nullopt;
  const std::string_view encoded =
      takeWhile(rest, [](char c) { return c == ' ' || (isVisible(c) && c != '?'); });
  if (encoded.empty() || !take(rest, "?=")) return std::nullopt;
  text = rest;
  return EncodedWord{base64, encoded};
}

void decodeB(std::string_view text, std::string& out) {
  Encoding::StringSink sink(out);
  Encoding::Base64Decoder decoder(sink);
  decoder.write(text);
  decoder.finish();
}

void decodeQ(std::string_view text, std::string& out) {
  std::string held;  // the beginning of an escape
  for (const char c : text) {
    if (c == '_' || (c == '=' && !held.empty())) {
      out += held + (c == '_' ? ' ' : c);
      held.clear();
    } else if (held.empty() && c != '=') {
      out += c;
    } else if ((held += c).size() == 3) {
      const int value = oxu::text::HexDigitValue(held[1]) << 4 | oxu::text::HexDigitValue(held[2]);
      out += value < 0 ? held : std::string(1, static_cast<char>(value));
      held.clear();
    }
  }
  if (held.size() == 2) out += held;
}

bool isWordByte(unsigned char c) { return !isBlank(c); }

// The next words as long as they must be encoded, with the blanks between them.
std::string_view takeCodedRun(std::string_view& text) {
  const char* const begin = text.data();
  for (std::string_view rest = text;;) {
    const std::string_view word = takeWhile(rest, isWordByte);
    if (consistsOf(word, isVisible) && word.size() <= kLongestPlainWord) break;
    text = rest;
    takeWhile(rest, isBlank);
  }
  return {begin, text.data()};
}

// At most `most` bytes, a multiple of three. If that can be, whole UTF-8 characters, and then still
// a multiple of three: some readers lose what follows a word that ends in "=".
std::string_view takeChunk(std::string_view& text, std::size_t most) {
  std::size_t size = std::min(most, text.size());
  if (size < text.size()) {
    const auto endsCharacter = [&](std::size_t at) { return (text[at] & 0xC0) != 0x80; };
    std::size_t whole = size, even = size;
    while (whole > 0 && !endsCharacter(whole)) --whole;
    while (even > 0 && !endsCharacter(even)) even -= 3;
    if (whole > 0 && whole + 4 > size) size = even > 0 ? even : whole;
  }
  const std::string_view chunk = text.substr(0, size);
  text.remove_prefix(size);
  return chunk;
}

}  // namespace

EncodeDecodeParseException::EncodeDecodeParseException(std::string_view operation,
                                                       std::string_view input)
    : message_("CRITICAL MIMEPARSER INTERNAL ERROR\n") {
  message_.append(operation).append(" sequence not parsed!\nInput data: |");
  message_.append(input).append("|\nOctal: ");
  for (const unsigned char byte : input) {
    char digits[3];
    message_.append(digits, std::to_chars(digits, digits + 3, byte, 8).ptr) += ' ';
  }
}

void encodeWords(std::string_view text, std::string& out, std::string_view charset,
                 std::size_t column) {
  if (charset.size() > 63) throw std::length_error("Charset name too long");
  const std::size_t longest = (67 - charset.size()) / 4 * 3;
  const std::size_t taken = column + charset.size() + 7;  // with the marks around the text
  std::size_t size = longest;
  if (taken + 16 <= kGoodLineLength) size = std::min(size, (kGoodLineLength - taken) / 4 * 3);
  for (const char* space = ""; !text.empty(); space = " ", size = longest) {
    out += space;
    encodeWord(takeChunk(text, size), out, charset);
  }
}

void encodeWord(std::string_view text, std::string& out, std::string_view charset) {
  out.append("=?").append(charset).append("?B?");
  oxu::text::Base64Encode(text.data(), text.size(), out);
  out += "?=";
}

void encodeHeaderLine(std::string_view text, std::string& out, std::string_view charset,
                      std::size_t column) {
  requireItem("encodeHeaderLine()", text);
  for (; !text.empty(); column = 0) {
    out += takeWhile(text, isBlank);
    const std::string_view coded = takeCodedRun(text);
    encodeWords(coded, out, charset, column);
    if (coded.empty()) out += takeWhile(text, isWordByte);
  }
}

bool takeEncodedWords(std::string_view& text, std::string& out) {
  bool found = false;
  std::string_view rest = text, between;
  while (const std::optional<EncodedWord> word = takeEncodedWord(rest)) {
    if (between.size() > 1 && !std::any_of(between.begin(), between.end(), isBreak)) out += between;
    (word->base64 ? decodeB : decodeQ)(word->text, out);
    found = true;
    text = rest;
    between = takeWhile(rest, IsSpace);
  }
  return found;
}

void decodeHeaderLine(std::string_view text, std::string& out) {
  requireItem("decodeHeaderLine()", text);
  while (!text.empty()) decodeNext(text, out, std::identity());
}

}  // namespace mime
