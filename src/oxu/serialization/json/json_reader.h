// Reading JSON text.
#pragma once

#include <oxu/runtime/io.h>

#include "oxu/serialization/json/json_value.h"

namespace oxu {

// How deep arrays and objects may nest; the deepest ones must be empty.
inline constexpr int kMaxJsonDepth = 1500;

// Reads the first value of a stream, from where that stands; what follows it doesn't matter.
// ResultCodeException is raised for what is no JSON, with the line, and for the stream's errors.
//
// Beyond the standard, a comma may stand after the last item, and any word that isn't a string
// counts as a value.
JsonValue ReadJson(IIO& stream);

}  // namespace oxu
