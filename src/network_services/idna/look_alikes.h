// Telling labels of host names that people would take for others, by what Unicode knows of
// characters.
#pragma once

#include <string>
#include <string_view>

namespace network_services {

// Whether a character can't be seen, not even by the form that it gives to those beside it.
bool IsHidden(char32_t c);

// What somebody means who types a label as he sees it: in small letters, and in the plain form of
// each character.
std::u16string AsTyped(std::u16string_view label);

// Whether a label has characters that can't be seen, that are no part of words, or of alphabets
// that nobody mixes (Latin goes with those of East Asia), or only foreign letters that look like
// Latin ones where these are expected: beside some, or in a host that ends with them.
bool IsObscure(std::u16string_view label, bool among_latin);

}  // namespace network_services
