// Encoded words in header values (RFC 2047).
#pragma once

#include <exception>
#include <string>
#include <string_view>

#include "mime_parser/codecs/characters.h"

namespace mime {

// Of a line in a header (RFC 5322).
constexpr std::size_t kGoodLineLength = 78;
constexpr std::size_t kLongestLine = 998;

// A longer one is encoded, since it can't be folded.
constexpr std::size_t kLongestPlainWord = 900;

// Raised by both functions for a text that is not empty, but only white space.
class EncodeDecodeParseException : public std::exception {
 public:
  EncodeDecodeParseException(std::string_view operation, std::string_view input);
  const char* what() const noexcept override { return message_.c_str(); }

 private:
  std::string message_;
};

// Appends the text with B words in place of those words that may not stand in a header. Nothing is
// folded, but if the first one begins the text, it leaves room for the `column` bytes before that.
// Raises std::length_error for a charset above 63 bytes.
void encodeHeaderLine(std::string_view text, std::string& out, std::string_view charset,
                      std::size_t column = 0);

// Appends the text with the bytes of its encoded words, whatever their charset. Of a fold only the
// line break goes, and between two encoded words all of it.
void decodeHeaderLine(std::string_view text, std::string& out);

// Takes the encoded words that `text` begins with, and appends their bytes. False if there is none.
bool takeEncodedWords(std::string_view& text, std::string& out);

// The same, or else takes a single byte: a step of decodeHeaderLine, for any text. `written`
// answers how decoded bytes are to be written.
template <class Written>
void decodeNext(std::string_view& text, std::string& out, Written written) {
  if (std::string words; takeEncodedWords(text, words)) {
    out += written(words);
  } else {
    if (!isBreak(text.front())) out += text.front();
    text.remove_prefix(1);
  }
}

// Appends all of the text as B words, each as long as one may be.
void encodeWords(std::string_view text, std::string& out, std::string_view charset,
                 std::size_t column = 0);
// As a single one, however long.
void encodeWord(std::string_view text, std::string& out, std::string_view charset);

}  // namespace mime
