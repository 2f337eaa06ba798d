// The forms that values have in the registry. Other readers of the same keys rely on them.
#pragma once

#include <optional>

#include <oxu/runtime/value/variant.h>

#include "platform/key_tree/key_tree.h"

namespace oxu {

// None for interfaces and records, which the registry can't hold. Raises for a narrow text that
// isn't UTF-8.
std::optional<platform::KeyValue> ToRegistryValue(const variant_t& value);

// Reads a value of the type that `*value` holds, or of its own when that is empty. kInvalidData for
// what is no such number, kInvalidAccess for what has no text.
platform::Error ReadRegistryValue(const platform::KeyValue& stored, variant_t* value);

// The data as narrow programs see it: texts are UTF-8, with their terminators.
string_t ToNarrowData(const platform::KeyValue& stored);

}  // namespace oxu
