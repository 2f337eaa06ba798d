// The language that the process is asked to speak.
#pragma once

#include <cstdint>

namespace oxu::platform {

// That of the variables LC_ALL, LC_MESSAGES and LANG, in the numbers that executables mark their
// resources with. 0x0409, American English, for one that has no number here.
std::uint16_t SystemLanguageId();

}  // namespace oxu::platform
