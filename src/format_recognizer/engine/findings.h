// The verdicts of all agents on the same data, and the order that the caller gets them in.
#pragma once

#include <cstdint>
#include <vector>

#include <oxu/format_recognizer/formats.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace format_recognizer {

inline constexpr std::uint32_t kFullConfidence = 100;

struct Finding {
  format_id_t format;
  std::uint32_t confidence;
  std::uint32_t sequence;  // its place among the verdicts of its agent

  bool operator==(const Finding&) const = default;
};

using Findings = std::vector<Finding>;

// Keeps the best finding of each format, and only the certain ones if there are any. The first
// verdicts of all agents come first, by confidence; then their second ones, and so on.
void Merge(Findings& findings);

// format/confidence/sequence
oxu::TraceStream& operator<<(oxu::TraceStream& line, const Finding& finding);

}  // namespace format_recognizer
