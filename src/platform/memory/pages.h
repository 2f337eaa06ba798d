// The system's memory, in whole pages.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/errors/error.h"

namespace oxu::platform {

// Zeroed memory, of which the system takes only what is used. Null when there is none, and for a
// size of 0.
void* AllocatePages(std::size_t size);

// `size` as it was allocated.
void FreePages(void* memory, std::size_t size);

// Takes all memory of a range of pages now. That costs less than a fault for each page, and a lack
// of memory is an error here and no signal later. Kernels before 5.14 can't: there it does nothing.
Error PopulatePages(void* memory, std::size_t size);

// What the process may use of the machine's memory, in bytes.
Error GetUsableMemory(std::uint64_t* size);

}  // namespace oxu::platform
