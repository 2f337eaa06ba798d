// What the computer calls itself.
#pragma once

#include <string>

namespace oxu::platform {

// As it is set on this computer: no name service is asked. Empty when it can't be told.
std::string ComputerName();

}  // namespace oxu::platform
