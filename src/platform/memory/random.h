// Random bytes for keys, and memory that held them.
#pragma once

#include <cstddef>

namespace oxu::platform {

// From the system's generator, good for keys. Never fails: a system that can't give them ends the
// process, since nothing safe could follow.
void RandomBytes(void* buffer, std::size_t size);

// Overwrites a secret; no compiler leaves it out.
void SecureWipe(void* memory, std::size_t size);

}  // namespace oxu::platform
