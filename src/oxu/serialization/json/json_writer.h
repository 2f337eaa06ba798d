// Writing JSON text.
#pragma once

#include <cstdint>

#include <oxu/runtime/text/basic_string.h>

#include "oxu/serialization/json/json_value.h"

namespace oxu {

// See JsonStorageSettings in <oxu/serialization/json_storage.h>.
struct JsonWriteOptions {
  std::int32_t layout = 4;
  std::int32_t indent = 2;
  std::int32_t arrow_separator = 0;
};

string_t WriteJson(const JsonValue& value, const JsonWriteOptions& options);

}  // namespace oxu
