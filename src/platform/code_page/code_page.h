// Text in other charsets, as mails and some file formats name them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace oxu::platform {

// As UTF-8. The charset's name means what browsers take it for; "CP" and a code page's number is
// one, too. None when the system lacks it. What means nothing in it becomes U+FFFD.
std::optional<std::string> CharsetToUtf8(std::string_view charset, std::string_view text);

}  // namespace oxu::platform
