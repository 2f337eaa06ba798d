// The regular expressions of the drive database.
#pragma once

#include <string_view>

namespace oxu::drives {

enum class MaskMatch { kYes, kNo, kInvalidMask };

// Whether an expression in ECMAScript's syntax matches the whole text, letter case included. One
// that takes longer than any drive's name could need is invalid.
MaskMatch MatchMask(std::string_view mask, std::string_view text);

}  // namespace oxu::drives
