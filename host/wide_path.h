// Paths as the module's operations take and give them.
#pragma once

#include <filesystem>
#include <string>

#include <oxu/runtime/text/string_view.h>

namespace oxu::host {

// Any file can be named, whatever bytes its name has. Those that a plain conversion would lose
// (what is no UTF-8, and a "\", which separates in the module) become lone surrogates, and bytes
// again.
std::u16string WidePath(const std::filesystem::path& path);
std::filesystem::path NativePath(wstring_view_t path);

}  // namespace oxu::host
