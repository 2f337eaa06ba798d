// Encoded words in header values (RFC 2047).
#pragma once

#include <exception>
#include <optional>
#include <string>
#include <string_view>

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

// Appends the text with encoded words for those words that may not stand in a header. Nothing is
// folded, but if the first one begins the text, it leaves room for the `column` bytes before that.
// Raises std::length_error for a charset above 63 bytes.
void encodeHeaderLine(std::string_view text, std::string& out, std::string_view charset,
                      std::size_t column = 0);

// The text as UTF-8, for ToWideLossy: bytes that don't fit may have stayed. None when nobody knows
// the charset and it isn't UTF-8.
std::optional<std::string> decodeCharset(std::string_view charset, const std::string& text);

// Appends the text with what decodeCharset answers for its encoded words; those without an answer
// stay. Of a fold only the line break goes, and between two encoded words all of it.
void decodeHeaderLine(std::string_view text, std::string& out);

// A step of that, for any text. `written`, if any, answers how decoded words are to be written.
// With `anyCharset` none stays: its bytes are taken for UTF-8.
void decodeNext(std::string_view& text, std::string& out,
                std::string (*written)(const std::string& words) = nullptr,
                bool anyCharset = false);

// Appends all of the text as encoded words, each as long as one may be.
void encodeWords(std::string_view text, std::string& out, std::string_view charset,
                 std::size_t column = 0);
// As a single B word, however long.
void encodeWord(std::string_view text, std::string& out, std::string_view charset);

}  // namespace mime
