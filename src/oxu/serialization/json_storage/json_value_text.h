// The forms that values have in JSON documents. Readers of stored files rely on them.
#pragma once

#include <oxu/runtime/result.h>
#include <oxu/runtime/value/variant.h>

#include "oxu/serialization/json/json_value.h"

namespace oxu {

// eNotInitialized for what has none: null, interfaces and records.
result_t ToJson(const variant_t& value, JsonValue* json);

// Reads a word or a string as a value of the type that `*value` holds; an empty one takes the type
// that fits. eUnexpected when the text is none.
result_t ReadJsonValue(const JsonValue& json, variant_t* value);

}  // namespace oxu
