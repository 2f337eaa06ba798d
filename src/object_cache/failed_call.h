// The trace line of a call whose failure is passed on.
#pragma once

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::object_cache {

// Answers `result`, after tracing it if it is a failure.
inline result_t Traced(TracerRef tracer, result_t result, const char* call,
                       SourcePosition at = SourcePosition::Here()) {
  if (Failed(result)) {
    Trace(tracer, kTraceError) << CheckFailureLocation{at.file, at.line, call,
                                                       "OXU_SUCCEEDED(_result)"}
                               << "result = " << ResultCodeWithText{result};
  }
  return result;
}

}  // namespace oxu::object_cache
