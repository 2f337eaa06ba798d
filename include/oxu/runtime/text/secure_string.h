// Text and bytes that nobody shall find in memory later: passwords, keys, decrypted data. They
// overwrite with zeros whatever they leave, and need no allocator to do it right.
#pragma once

#include <string.h>

#include <cstdint>

#include <oxu/runtime/allocator.h>
#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

using secure_string_t = basic_compact_string_t<char, true>;
using secure_wstring_t = basic_compact_string_t<char16_t, true>;

// An allocator that wipes each block before it frees it.
class WipingAllocator : public Allocator {
 public:
  using Allocator::Allocator;

  void Deallocate(void* block, std::size_t size) const noexcept {
    explicit_bzero(block, size);
    Allocator::Deallocate(block);
  }
};

using secure_bytes_t = types::vector_t<std::uint8_t, WipingAllocator>;

}  // namespace oxu
