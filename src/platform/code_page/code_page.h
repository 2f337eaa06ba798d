// Text in a numbered code page, as some file formats name them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace oxu::platform {

// None when the system lacks the code page; 0 stands for 1252. A byte that means nothing in it
// becomes U+FFFD.
std::optional<std::u16string> DecodeCodePage(std::uint32_t code_page, std::string_view text);

}  // namespace oxu::platform
