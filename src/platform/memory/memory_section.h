// Memory that keeps its bytes while no address leads to it.
#pragma once

#include <cstddef>

#include "platform/errors/error.h"

namespace oxu::platform {

class MemorySection {
 public:
  MemorySection() = default;
  MemorySection(const MemorySection&) = delete;
  MemorySection& operator=(const MemorySection&) = delete;
  ~MemorySection() { Close(); }

  // All zeros; the system takes only the memory that is used. What it held before is closed.
  Error Create(std::size_t size);

  // The memory is free when the last view has been unmapped, too.
  void Close();

  bool is_open() const { return descriptor_ >= 0; }

  // Views of the same bytes are the same memory. `offset` and `size` are multiples of the page
  // size.
  Error Map(std::size_t offset, std::size_t size, std::byte** view) const;
  static void Unmap(std::byte* view, std::size_t size);

  // Gives the memory of whole pages back to the system; they are zeros from then on.
  void Discard(std::size_t offset, std::size_t size) const;

 private:
  int descriptor_ = -1;
};

}  // namespace oxu::platform
