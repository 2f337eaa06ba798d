// Secrets as they are stored.
#pragma once

#include <cstdint>

#include <oxu/runtime/crypto.h>

namespace oxu {

// A blob opens with the key of its scope and the entropy that it was made with, and only unchanged.
// The operations raise std::bad_alloc alone.
result_t SealSecret(IKeySource& keys, std::uint32_t scope, byte_range_t entropy, byte_range_t plain,
                    bytes_t* blob);
result_t OpenSecret(IKeySource& keys, std::uint32_t scope, byte_range_t entropy, byte_range_t blob,
                    secure_bytes_t* plain);

}  // namespace oxu
