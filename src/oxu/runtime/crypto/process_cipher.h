// Encryption that only this process can undo.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/range.h>

#include "platform/errors/error.h"

namespace oxu {

// In place. The size must be a multiple of kProcessCipherBlock. Equal contents stay equal; nothing
// tells whether a block was changed. A forked child can decrypt what its parent encrypted.
inline constexpr std::size_t kProcessCipherBlock = 16;
platform::Error EncryptForProcess(range_t<> memory);
platform::Error DecryptForProcess(range_t<> memory);

}  // namespace oxu
