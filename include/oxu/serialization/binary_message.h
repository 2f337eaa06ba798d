// Restoring a message of a peer instead of something that was stored.
#pragma once

#include <cstdint>

namespace oxu {

// Goes with the BinaryFlags of any operation that restores, and changes nothing of the form. The
// outermost record must have all of its fields, none of which is left out, and reading ends right
// behind the last one. The records in it may still be of other versions.
inline constexpr std::uint32_t eBinaryWholeMessage = 0x00400000;

// What such a message may take in memory, its own bytes and all that restoring makes of them. More
// is eOutOfMemory: a few bytes can ask for a large record.
inline constexpr std::uint32_t kMostMessageMemory = 256 << 20;

// A byte range without room refers to the message's bytes, which must outlive it. A stream that
// holds the message has to give them in one piece.
inline constexpr std::uint32_t eBinaryMayReference = 0x00800000;

}  // namespace oxu
