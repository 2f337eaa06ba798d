// Cuts blocks of bytes into lines.
#pragma once

#include <cstddef>
#include <functional>
#include <utility>

#include "mime_parser/parser/chunk.h"

namespace mime {

// A line break is an LF with all CRs before it, or else a single CR, wherever the blocks are cut.
// Only a line that crosses blocks is copied.
class LineSplitter {
 public:
  // No more of a line is carried: a longer one may come in pieces, all but the last of at least
  // this size and without a line break.
  static constexpr std::size_t kLongestCarry = 1 << 20;

  // The line with its line break, and that alone.
  using Callback = std::function<void(const Chunk& line, const Chunk& lineBreak)>;

  explicit LineSplitter(Callback callback) : callback_(std::move(callback)) {}

  void feed(Chunk block);
  // At the end of the input.
  void flush();
  void reset() { carry_.text.clear(); }

 private:
  Chunk split(Chunk data, bool whole);
  void limitCarry();

  Callback callback_;
  HeldChunk carry_;
};

}  // namespace mime
