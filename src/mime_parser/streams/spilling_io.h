// Temporary storage whose beginning lies on the heap.
//
// Most mail is small, and getting the first pages of a temporary IO takes longer than parsing it.
#pragma once

#include <cstdint>

#include "mime_parser/streams/stream_buffer.h"

namespace mime {

// Empty, and written only at its end. What exceeds `expectedSize`, or 4 MiB, goes to `rest`.
ObjectPtr<IRandomAccessIO> CreateSpillingIo(std::uint64_t expectedSize,
                                            ObjectPtr<IRandomAccessIO> rest);

}  // namespace mime
