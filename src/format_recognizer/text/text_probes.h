// Patterns that give away the kind of a text. Of those that match, the one nearest to the beginning
// of the text wins.
#pragma once

#include <optional>
#include <string_view>

#include <oxu/format_recognizer/formats.h>

namespace format_recognizer {

std::optional<Format> ProbeMailHeader(std::string_view header);
std::optional<Format> ProbeText(std::string_view text);

}  // namespace format_recognizer
