// Compressed RTF (MS-OXRTFCP): a header, and then the text either as it is or compressed.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include <oxu/runtime/result.h>

namespace mime {

inline constexpr std::size_t kRtfHeaderSize = 16;

// sOk for a compressed stream, sFalse for one whose text simply follows the header; else
// eBufferTooSmall, eInvalidSize or eInvalidType.
oxu::result_t CheckRtfHeader(std::string_view stream);

// REQUIRES: CheckRtfHeader answered sOk. Raises oxu::exception for damaged data.
std::string DecompressRtf(std::string_view stream);

// A compressed stream is filled with zeros to a multiple of `alignment`, unless that is 0.
std::string EncodeRtf(std::string_view text, bool compress, std::size_t alignment);

}  // namespace mime
