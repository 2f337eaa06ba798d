// The LZ decompressor of squeezed files.
//
// Flag bits, lowest first out of 16-bit little-endian words, stand between the data bytes:
//
//   1        b       the byte b
//   0 0 x y  e       2x + y + 2 bytes from 256 - e bytes back
//   0 1      c d     (d & 7) + 2 bytes from 8192 - (d >> 3) * 256 - c bytes back
//   0 1      c d e   when d & 7 is 0: e + 1 bytes from there; but e = 0 ends, and e = 1 does
//   nothing
//
// The next word is read as soon as the last bit of one has been taken, before any data byte.
#pragma once

#include <cstdint>
#include <span>

#include <oxu/runtime/result.h>

namespace oxu {

// eUnspecified when the input ends early or the output is too small. A copy from before the
// beginning ends the stream like the end token, so the caller has to check `*produced`.
result_t SqueezeDecode(std::span<const std::uint8_t> input, std::span<std::uint8_t> output,
                       std::uint32_t* produced);

}  // namespace oxu
