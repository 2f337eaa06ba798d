#pragma once

#include "oxu/runtime/asn1/ber_reader.h"

namespace oxu::asn1 {

// The value of the one element that `data` holds, as BerReader::Decode gives it. eNotFound for no
// data, eInvalidSize for a length beyond its end.
inline result_t ReadDerValue(byte_range_t data, variant_t& value) {
  BerReader reader(data);
  const result_t result = reader.Next();
  return Failed(result) ? result : reader.Decode(value);
}

}  // namespace oxu::asn1
