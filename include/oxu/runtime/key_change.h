// What can happen to a key of the registry, as those say who watch one.
#pragma once

#include <cstdint>

namespace oxu {

enum KeyChange : std::uint32_t {
  kKeyChangeNames = 1,       // a key below it came or went
  kKeyChangeAttributes = 2,  // never happens here
  kKeyChangeValues = 4,
  kKeyChangeSecurity = 8,  // never happens here
};

}  // namespace oxu
