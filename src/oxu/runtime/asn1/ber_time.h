// Reading the time texts of ASN.1.
#pragma once

#include <string_view>

#include <oxu/runtime/result.h>
#include <oxu/runtime/value/datetime.h>

namespace oxu {

enum class BerTimeKind { kUtcTime, kGeneralizedTime };  // years of two digits and of four

// eInvalidArgument for what is no digit or no time, eBufferTooSmall for a text that ends too early.
result_t ParseBerTime(std::string_view text, BerTimeKind kind, datetime_t& time);

}  // namespace oxu
