// Pieces of the input.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

namespace mime {

// Valid only during the call that receives it.
struct Chunk {
  std::string_view text;
  std::uint64_t offset = 0;  // in the whole input
};

// A copy, for after that call.
struct HeldChunk {
  HeldChunk& operator=(const Chunk& chunk) {
    // Mostly it is the same line break as before.
    const auto same = [](char a, char b) { return a == b; };
    if (!std::equal(text.begin(), text.end(), chunk.text.begin(), chunk.text.end(), same)) {
      text = chunk.text;
    }
    offset = chunk.offset;
    return *this;
  }
  operator Chunk() const { return {text, offset}; }

  std::string text;
  std::uint64_t offset = 0;
};

}  // namespace mime
