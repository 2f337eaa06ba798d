#pragma once

#include <cstdint>
#include <string_view>

namespace format_recognizer {

// How evenly commas, or else semicolons, are spread over the lines: from 0, not at all, to 90.
std::uint32_t ScoreCsv(std::string_view text);

}  // namespace format_recognizer
