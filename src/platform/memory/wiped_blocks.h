// Blocks of the process heap that are overwritten before they are freed, for what libraries and
// lists of texts would leave behind of secrets. They may come from malloc.
#pragma once

#include <cstddef>

namespace oxu::platform {

void FreeWiped(void* block) noexcept;

// As realloc, which would leave a copy behind.
void* ReallocateWiped(void* block, std::size_t size) noexcept;

}  // namespace oxu::platform
