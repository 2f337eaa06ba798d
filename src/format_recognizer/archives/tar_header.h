#pragma once

#include "format_recognizer/agent/bytes.h"

namespace format_recognizer {

inline constexpr std::uint32_t kTarHeaderSize = 512;

// Whether the data begins with a whole header whose checksum is right.
bool IsTarHeader(Bytes data);

}  // namespace format_recognizer
