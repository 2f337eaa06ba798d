// International host names, between their Unicode and their "xn--" form.
//
// A label in Unicode becomes the name that both HTTP clients ask for, whichever way it is typed.
// All others are converted as they come, and nothing is prohibited. All conversions replace `*out`,
// and answer eOutOfSpace for a label of more than 256 units, eUnspecified for an empty host and for
// a label that can't be converted.
#pragma once

#include <string>
#include <string_view>

#include <oxu/runtime/result.h>

namespace network_services {

// The ideographic and the fullwidth full stops separate labels too, and become ".".
oxu::result_t HostToAscii(std::u16string_view host, std::u16string* out);
oxu::result_t HostToUnicode(std::u16string_view host, std::u16string* out);

// As people may see it: labels are in Unicode, unless they could pass for others.
oxu::result_t HostForPeople(std::u16string_view host, std::u16string* out);

bool IsAscii(std::u16string_view text);

// "xn--", in any case.
bool StartsWithAcePrefix(std::u16string_view text);

}  // namespace network_services
