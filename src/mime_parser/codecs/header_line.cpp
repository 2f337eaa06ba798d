/*
 * Writes header text as encoded words and reads it back. encodeHeaderLine() splits the text into
 * plain words and runs to be encoded, encodeWords() cuts a run into chunks, and each chunk becomes
 * a B or a Q word. The other way, decodeNext() takes one plain byte or a series of neighbouring
 * encoded words, and has decodeCharset() convert the joined bytes of those that name the same
 * charset. No state is shared: results are appended to `out`, and a view taken by reference is
 * advanced past what was consumed.
 */
#include "mime_parser/codecs/header_line.h"

#include <charconv>
#include <iterator>
#include <stdexcept>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/base64.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/text/text_convert.h>

#include "mime_parser/codecs/base64.h"
#include "mime_parser/codecs/characters.h"
#include "platform/code_page/code_page.h"

namespace mime {
namespace {

struct EncodedWord {
  std::string_view charset;
  bool base64;
  std::string_view text;
};

void requireItem(std::string_view operation, std::string_view text) {
  if (!text.empty() && consistsOf(text, IsSpace)) throw EncodeDecodeParseException(operation, text);
}

// Advances `text` only when a whole word was read, so after a failure the caller still has all of
// it.
std::optional<EncodedWord> takeEncodedWord(std::string_view& text) {
  const auto isPartByte = [](char c) { return c != '?'; };
  std::string_view rest = text;
  if (!take(rest, "=?")) return std::nullopt;
  const std::string_view charset = takeWhile(rest, isPartByte);
  const bool base64 = take(rest, "?B?") || take(rest, "?b?");
  if (!base64 && !take(rest, "?Q?") && !take(rest, "?q?")) return std::nullopt;
  const std::string_view encoded = takeWhile(rest, isPartByte);
  if (!take(rest, "?=")) return std::nullopt;
  text = rest;
  return EncodedWord{charset, base64, encoded};
}

void decodeB(std::string_view text, std::string& out) {
  Encoding::StringSink sink(out);
  Encoding::Base64Decoder decoder(sink);
  decoder.write(text);
  decoder.write("=");  // which some writers leave out
}

// "=C3" becomes the byte 0xC3 at its third character, while "=G1" is no escape and stays as text.
void decodeQ(std::string_view text, std::string& out) {
  std::string held;  // the beginning of an escape
  for (const char c : text) {
    if (isBreak(c)) continue;
    // Either character breaks off an unfinished escape, which then stays as text: "=4_" gives "=4"
    // and a space.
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
  // `text` moves only past words that need encoding. Blanks between two of them so fall inside the
  // run, because a decoder drops white space between encoded words; blanks after the last one are
  // left to the caller.
  const char* const begin = text.data();
  for (std::string_view rest = text;;) {
    const std::string_view word = takeWhile(rest, isWordByte);
    if (consistsOf(word, isVisible) && word.size() <= kLongestPlainWord) break;
    text = rest;
    takeWhile(rest, isBlank);
  }
  return {begin, text.data()};
}

// Whole UTF-8 characters, and a multiple of three bytes: some readers lose what follows a B word
// that ends in "=". Where the first character allows none, that alone.
std::string_view takeChunk(std::string_view& text, std::size_t most) {
  // `most` is a multiple of three, and so is what stepping back by three leaves. When an "a" is
  // followed by three-byte characters, the boundaries lie at 1, 4, 7 and so on, which no multiple
  // of three meets, so the chunk is the "a" alone.
  std::size_t size = std::min(most, text.size());
  if (size < text.size()) {
    const auto endsCharacter = [&](std::size_t at) { return (text[at] & 0xC0) != 0x80; };
    while (size > 0 && !endsCharacter(size)) size -= 3;
    if (size == 0) {
      do ++size;
      while (size < most && !endsCharacter(size));
    }
  }
  const std::string_view chunk = text.substr(0, size);
  text.remove_prefix(size);
  return chunk;
}

void encodeQ(std::string_view text, std::string& out, std::string_view charset) {
  out.append("=?").append(charset).append("?Q?");
  for (const unsigned char byte : text) {
    out += {'=', oxu::text::kUpperHexDigits[byte >> 4], oxu::text::kUpperHexDigits[byte & 15]};
  }
  out += "?=";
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
  // At 63 bytes there is still room for three bytes of text in a word; above 67 the subtraction
  // below would wrap around.
  if (charset.size() > 63) throw std::length_error("Charset name too long");
  // Base64 makes four characters of three bytes. For "utf-8" this gives 62 / 4 * 3 = 45 bytes: 60
  // characters and 12 around them, within the 75 that RFC 2047 allows.
  const std::size_t longest = (67 - charset.size()) / 4 * 3;
  const std::size_t taken = column + charset.size() + 7;  // with the marks around the text
  std::size_t size = longest;
  // The first word is cut to the rest of the line only if 16 characters or more are left there. At
  // column 30 with "utf-8", 42 are taken, and 36 / 4 * 3 = 27 bytes fill the line to exactly 78.
  if (taken + 16 <= kGoodLineLength) size = std::min(size, (kGoodLineLength - taken) / 4 * 3);
  for (const char* space = ""; !text.empty(); space = " ", size = longest) {
    out += space;
    // Only the last word may end in padding. An earlier chunk that is no multiple of three is
    // written as a Q word.
    const std::string_view chunk = takeChunk(text, size);
    (text.empty() || chunk.size() % 3 == 0 ? encodeWord : encodeQ)(chunk, out, charset);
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

// Bytes labelled with the wrong charset may still be UTF-8. E2 80 93 labelled windows-1252 would
// convert without complaint, but its 0x80 sends it on to the UTF-8 test, and it comes back
// unchanged.
std::optional<std::string> decodeCharset(std::string_view charset, const std::string& text) {
  const std::string_view name = charset.substr(0, charset.find('*'));  // a language may follow
  if (oxu::text::EqualsIgnoreCaseAscii(name, "utf-8")) return text;
  const auto decoded = oxu::platform::CharsetToUtf8(name, text);
  // To Chinese and Windows' charsets each byte 0x80 means something, and UTF-8 has many.
  const bool fits = decoded && decoded->find("\uFFFD") == decoded->npos;
  if (fits && text.find('\x80') == text.npos) return decoded;
  // An escape sequence to another alphabet would be UTF-8, too, and so would much of UTF-16.
  const bool utf8 = text.find_first_of(std::string_view("\x1B\0", 2)) == text.npos &&
                    oxu::text::ToUtf8Lossy(oxu::text::ToWideLossy(text)) == text;
  return utf8 ? text : decoded;
}

// Consumes at least one byte of a text that is not empty; decodeHeaderLine() relies on that to
// come to an end.
void decodeNext(std::string_view& text, std::string& out,
                std::string (*written)(const std::string&), bool anyCharset) {
  std::string_view rest = text, between;
  std::optional<EncodedWord> word = takeEncodedWord(rest);
  std::string words;
  std::string_view plain = text.substr(0, word ? 0 : 1);  // stays as it is
  text.remove_prefix(plain.size());
  while (word && plain.empty()) {
    // Some writers cut characters in half.
    const std::string_view charset = word->charset;
    std::string bytes;
    std::size_t size = 0;
    for (; word && word->charset == charset; word = takeEncodedWord(rest)) {
      // A single blank or a fold between two words is dropped, but two or more blanks on one line
      // are kept.
      if (between.size() > 1 && std::none_of(between.begin(), between.end(), isBreak)) {
        bytes += between;
      }
      (word->base64 ? decodeB : decodeQ)(word->text, bytes);
      // Measured before the white space is skipped: it goes with the next word if there is one,
      // and otherwise stays in `text`.
      size = text.size() - rest.size();
      between = takeWhile(rest, IsSpace);
    }
    if (const auto decoded = decodeCharset(charset, bytes)) {
      words += *decoded;
    } else if (anyCharset) {
      words += bytes;
    } else {
      plain = text.substr(0, size);
    }
    text.remove_prefix(size);
  }
  out += written && !words.empty() ? written(words) : words;
  std::remove_copy_if(plain.begin(), plain.end(), std::back_inserter(out), isBreak);
}

void decodeHeaderLine(std::string_view text, std::string& out) {
  requireItem("decodeHeaderLine()", text);
  while (!text.empty()) decodeNext(text, out);
}

}  // namespace mime
