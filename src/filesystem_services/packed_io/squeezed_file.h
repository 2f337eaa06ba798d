// The frame of a squeezed file. All numbers are 32-bit and little-endian.
//
//   "SQZE", 1, unused, original size, compressed size, CRC-32 of the compressed stream, the stream
//
// Decompressed, and with one value XORed out of all its bytes, that is
//
//   "FILE", payload size, extra size, the extra field, the payload
#pragma once

#include <cstdint>

#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

inline constexpr char kPackedIoTag[] = "pkdio\t";

bool HasSqueezeSignature(byte_range_t file);

// False, and a line that says why, for anything but a sound file.
bool UnpackSqueezedFile(TracerRef tracer, byte_range_t file, vector_t<std::uint8_t>& payload);

}  // namespace oxu
