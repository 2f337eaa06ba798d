// Making identifiers.
#pragma once

#include <oxu/runtime/value/guid.h>

namespace oxu {

// Random, so that nobody meets it twice or guesses it.
guid_t NewGuid();

}  // namespace oxu
