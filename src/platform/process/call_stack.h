// Where the calling thread is, in a form that standard tools turn into names later.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace oxu::platform {

// Stores the return addresses of the calling functions, innermost first, without the `skip`
// innermost (0 begins with the caller of this function). Answers how many were stored. Allocates
// nothing after its first call.
std::size_t CaptureCallStack(std::span<std::uint64_t> frames, std::size_t skip = 0) noexcept;

// A loaded library or the program.
struct ModuleRecord {
  std::string name;        // the file's name without folders
  std::string id;          // its build id in upper-case hexadecimal; empty when it has none
  std::uint64_t base = 0;  // where it is loaded
  std::uint64_t size = 0;
};

// False when the address lies in no module. Raises only std::bad_alloc.
bool FindModule(std::uint64_t address, ModuleRecord* module);

}  // namespace oxu::platform
