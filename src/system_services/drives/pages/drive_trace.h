// The trace lines of the drive services.
#pragma once

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::drives {

inline constexpr char kDriveTag[] = "ssdi\t";

// A line that begins with the tag.
class DriveTrace : public Trace {
 public:
  DriveTrace(TracerRef tracer, std::uint32_t level) : Trace(tracer, level) {
    if (TraceStream* line = stream()) *line << kDriveTag;
  }
};

// Hexadecimal, without leading zeros.
constexpr Hex ShortHex(std::uint32_t number) { return Hex(number, 0); }

}  // namespace oxu::drives
