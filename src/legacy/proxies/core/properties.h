// The properties of the older framework's objects as variants, of the type that their id tells.
#pragma once

#include <cstdint>
#include <typeinfo>

#include <oxu/legacy/varnel.h>
#include <oxu/runtime/value/variant.h>

namespace oxu::vl_oxu {

inline constexpr varnel::tPROPID pgOBJECT_NAME = 0x20900040;
inline constexpr varnel::tPROPID pgOBJECT_SIZE = 0x20500045;
inline constexpr varnel::tPROPID pgOBJECT_ATTRIBUTES = 0x20400054;
inline constexpr varnel::tPROPID pgOBJECT_CREATION_TIME = 0x21E01005;
inline constexpr varnel::tPROPID pgOBJECT_LAST_WRITE_TIME = 0x21E01006;
inline constexpr varnel::tPROPID pgOBJECT_LAST_ACCESS_TIME = 0x21E01007;
inline constexpr varnel::tPROPID pgWRAPPED_SOURCE = 0x30C02222;  // of an IO over one of ours

// Both: eInvalidType for an id of an unknown type.

// Answers the object's own code, save for times. A property without any bytes is an empty variant.
result_t ReadProperty(varnel::cObject& object, varnel::tPROPID id, variant_t* value);

// Raises std::bad_cast for a value that doesn't fit the property.
result_t WriteProperty(varnel::cObject& object, varnel::tPROPID id, const variant_t& value);

// An integer or flag of any width; raises std::bad_cast for other values.
std::uint64_t NumberOf(const variant_t& value);

// What an operation with a typed output makes of a read: eNotMatched when that gave nothing.
template <class T>
result_t Extract(result_t read, const variant_t& value, T* out) {
  if (Failed(read)) return read;
  if (value.tag() == types::kVariantEmpty) return eNotMatched;
  if constexpr (std::is_integral_v<T>) {
    *out = static_cast<T>(NumberOf(value));
  } else if (const T* typed = value.get_if<T>()) {
    *out = *typed;
  } else {
    throw std::bad_cast();
  }
  return read;
}

// eInvalidSize for more than the older framework can count.
result_t WriteText(varnel::cObject& object, varnel::tPROPID id, wstring_view_t text);

}  // namespace oxu::vl_oxu
