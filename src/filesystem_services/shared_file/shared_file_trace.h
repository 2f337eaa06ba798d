// The trace lines of shared files.
#pragma once

#include <oxu/runtime/error_detail.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

inline constexpr char kSharedFileTag[] = "sfa\t";

// A line that begins with the tag and the place where it is written.
class SharedFileTrace : public Trace {
 public:
  SharedFileTrace(TracerRef tracer, std::uint32_t level, SourcePosition at = SourcePosition::Here())
      : Trace(tracer, level) {
    if (stream()) *stream() << kSharedFileTag << '[' << at.file << ':' << at.line << "] ";
  }
};

}  // namespace oxu
