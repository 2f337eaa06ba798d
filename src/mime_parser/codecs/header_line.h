// Encoded words in header values (RFC 2047).
#pragma once

#include <exception>
#include <string>
#include <string_view>

namespace mime {

// Raised by both functions for a text that is not empty, but only white space.
class EncodeDecodeParseException : public std::exception {
 public:
  EncodeDecodeParseException(std::string_view operation, std::string_view input);
  const char* what() const noexcept override { return message_.c_str(); }

 private:
  std::string message_;
};

// Appends the text with B words in place of those words that may not stand in a header. Nothing is
// folded. Raises std::length_error for a charset above 63 bytes.
void encodeHeaderLine(std::string_view text, std::string& out, std::string_view charset);

// Appends the text with the bytes of its encoded words, whatever their charset.
void decodeHeaderLine(std::string_view text, std::string& out);

// Appends all of the text as B words, each as long as one may be.
void encodeWords(std::string_view text, std::string& out, std::string_view charset);
// As a single one, however long.
void encodeWord(std::string_view text, std::string& out, std::string_view charset);

}  // namespace mime
