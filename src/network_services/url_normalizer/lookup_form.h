// A URL as a key: the many spellings of one page give one text, in lower case and escaped anew.
#pragma once

#include <string_view>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>

namespace network_services::url_normalizer {

// Appends it. eUnexpected for what is no URL, eInvalidArgument or eUnspecified for a host that has
// no ASCII form, eInvalidSymbol for a path without its slash.
oxu::result_t WriteLookupForm(std::string_view url, oxu::string_t& out);

}  // namespace network_services::url_normalizer
