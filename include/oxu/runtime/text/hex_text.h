// Bytes as hexadecimal text.
#pragma once

#include <cstddef>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/basic_string.h>

namespace oxu::text {

// Two lower-case digits for each byte, without separators.
inline string_t BytesToHex(const void* bytes, std::size_t count) {
  const auto* const from = static_cast<const unsigned char*>(bytes);
  string_t text;
  text.resize_uninitialized(count * 2);
  char* out = text.data();
  for (std::size_t index = 0; index < count; ++index) {
    *out++ = kLowerHexDigits[from[index] >> 4];
    *out++ = kLowerHexDigits[from[index] & 0xF];
  }
  return text;
}

}  // namespace oxu::text
