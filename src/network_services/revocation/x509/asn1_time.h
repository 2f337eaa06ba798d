// The times of OCSP answers and CRLs.
#pragma once

#include <optional>
#include <string_view>

#include <oxu/runtime/value/datetime.h>

#include "openssl/binding.h"
#include "oxu/runtime/asn1/ber_time.h"

namespace network_services::certificate_revocation_checker {

inline std::string_view TextOfString(const ASN1_STRING* text) {
  return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
          static_cast<std::size_t>(ASN1_STRING_length(text))};
}

// None for null, and for a text that is no time.
inline std::optional<oxu::datetime_t> ConvertGeneralizedTime(const ASN1_GENERALIZEDTIME* time) {
  oxu::datetime_t converted;
  if (!time || oxu::Failed(oxu::ParseBerTime(TextOfString(time), oxu::BerTimeKind::kGeneralizedTime,
                                             converted))) {
    return std::nullopt;
  }
  return converted;
}

}  // namespace network_services::certificate_revocation_checker
