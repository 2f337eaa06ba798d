// Telling labels of host names that people would take for others, by what Unicode knows of
// characters.
#pragma once

#include <string>
#include <string_view>

namespace network_services {

// Whether a character can't be seen, not even by the form that it gives to those beside it.
bool IsHidden(char32_t c);

// The name that is asked for when somebody types a label: in small letters, in the plain form of
// each character, and without what only chooses how it looks.
std::u32string AsAsked(std::u32string_view label);

// Whether a label, as it is asked for, has characters that are no part of words, or of alphabets
// that nobody mixes (Latin goes with those of East Asia), or only foreign letters that look like
// Latin ones where others are `at_home`: the host's own alphabet, empty if it may be any.
bool IsObscure(std::u32string_view label, std::string_view at_home);

}  // namespace network_services
