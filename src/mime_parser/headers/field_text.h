// Text as it is written in a header field.
#pragma once

#include <string>
#include <string_view>

namespace mime {

// The value of that field, without line breaks. What can't stand there becomes encoded words (RFC
// 2047); a quoted name in an address field becomes one without its quotes. Raises
// EncodeDecodeParseException for a text that is not empty, but only white space.
std::string EncodeFieldText(std::string_view field, std::string_view text);

// The same for a field without any structure.
std::string EncodeHeaderText(std::string_view text);

// The value of a parameter, encoded as a whole or not at all. It goes into quotes.
std::string EncodeParameterText(std::string_view text);

}  // namespace mime
