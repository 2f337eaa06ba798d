// The form in which the categorizer and the parsers report a failure.
#pragma once

#include <oxu/runtime/result.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace format_recognizer {

// Writes "operation: message, res=code" and answers the code.
template <class... Pieces>
oxu::result_t TraceFailure(oxu::TracerRef tracer, const char* operation, oxu::result_t result,
                           const Pieces&... message) {
  ((oxu::Trace(tracer, oxu::kTraceError) << operation << ": ") << ... << message)
      << ", res=" << result;
  return result;
}

}  // namespace format_recognizer
