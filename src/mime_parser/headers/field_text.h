// Text as it is written in a header field.
#pragma once

#include <string>
#include <string_view>

namespace mime {

// The value of that field, without line breaks. What can't stand there becomes encoded words (RFC
// 2047); a quoted name in an address field becomes one without its quotes. Raises
// EncodeDecodeParseException for a text that is not empty, but only white space.
std::string EncodeFieldText(std::string_view field, std::string_view text);

// The same for a field without any structure, behind `column` bytes of its line.
std::string EncodeHeaderText(std::string_view text, std::size_t column = 0);

// The value of that parameter, encoded as a whole or not at all. It goes into quotes.
std::string EncodeParameterText(std::string_view param, std::string_view text);

// The text that encoded words of that field's value stand for. In an address field it comes in
// quotes where it has characters that would mean something there.
std::string DecodeFieldText(std::string_view field, std::string_view text);

// Breaks a line of that field, or of a parameter in it, so that no line of the result has more than
// 78 bytes where that can be had: after the commas between addresses, and between words.
std::string FoldFieldLine(std::string_view field, std::string_view line,
                          std::string_view lineBreak);

}  // namespace mime
