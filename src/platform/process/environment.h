// The variables of the process.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace oxu::platform {

// None when it is not set, and in a program that runs with more rights than who started it.
std::optional<std::u16string> EnvironmentVariable(std::u16string_view name);

}  // namespace oxu::platform
