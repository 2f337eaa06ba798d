// A handle in a trace line: "Lc-If-12".
#pragma once

#include <cstdint>

#include <oxu/remoting/connection.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::remoting {

struct HandleText {
  std::uint64_t handle;
};

inline TraceStream& operator<<(TraceStream& line, HandleText text) {
  // The printed number is the low 60 bits; whatever is set in the top four is left out of it, so
  // flags there don't distort it.
  constexpr std::uint64_t kNumber = (1ull << 60) - 1;
  return line << (text.handle & kHandleOfClient ? "Cr-" : "Lc-")
              << (text.handle & kHandleOfWholeObject ? "Wh-" : "If-") << (text.handle & kNumber);
}

}  // namespace oxu::remoting
