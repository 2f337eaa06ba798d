// The line about a call that had to succeed and didn't.
#pragma once

#include <oxu/runtime/error_detail.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

// Answers `result`, after tracing it if it is a failure.
inline result_t TraceIfFailed(TracerRef tracer, result_t result, const char* call,
                              SourcePosition at = SourcePosition::Here()) {
  if (Failed(result)) {
    Trace(tracer, kTraceError) << CheckFailureLocation{at.file, at.line, call,
                                                       "OXU_SUCCEEDED(_result)"}
                               << "result = " << ResultCodeWithText{result};
  }
  return result;
}

}  // namespace oxu
