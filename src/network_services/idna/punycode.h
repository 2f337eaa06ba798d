// Punycode (RFC 3492): one label between code points and ASCII.
#pragma once

#include <string>
#include <string_view>

namespace network_services {

enum class PunycodeStatus { kSuccess, kBadInput, kBigOutput, kOverflow };

// Both replace `*out` by at most `capacity` characters. The work grows with the square of the
// length, which callers therefore limit.
PunycodeStatus PunycodeEncode(std::u32string_view code_points, std::size_t capacity,
                              std::string* out);
PunycodeStatus PunycodeDecode(std::string_view ascii, std::size_t capacity, std::u32string* out);

}  // namespace network_services
