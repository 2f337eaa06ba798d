// Unpacks the beginning of deflated data into a buffer of the caller's.
#pragma once

#include <memory>
#include <span>

#include "format_recognizer/agent/bytes.h"

struct z_stream_s;

namespace format_recognizer {

class Inflater {
 public:
  enum Wrapping { kRaw, kGzip };
  enum Status { kHungry, kFull, kEnded, kFailed };

  Inflater(Wrapping wrapping, std::span<std::uint8_t> output);
  ~Inflater();

  // Takes the next piece, as far as there is room for what it holds.
  Status Feed(Bytes packed);

  bool IsFull() const;

 private:
  std::unique_ptr<z_stream_s> stream_;
  bool ready_;
};

}  // namespace format_recognizer
