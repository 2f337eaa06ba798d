// Where the module's components keep keyed values between runs. The host brings it.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// Keys and values are any bytes. Called from any thread.
struct IKeyValueStorage : Interface<0xB40A643B> {
  // eNotFound when the key is absent.
  virtual result_t GetValue(byte_range_t key, vector_t<std::uint8_t>* value) = 0;
  // Inserts or replaces.
  virtual result_t SetValue(byte_range_t key, byte_range_t value) = 0;
  virtual result_t DeleteValue(byte_range_t key) = 0;
};

}  // namespace oxu
