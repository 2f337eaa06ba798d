// The way from a described value to the part of it that is at work, for the lines about errors.
#pragma once

#include <oxu/runtime/result.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

// One step down; the top level has none.
struct ValuePath {
  // How deep values may lie in each other. More is eInsufficientResources.
  static constexpr int kMostNested = 200;

  static int DepthOf(const ValuePath* path) { return path ? path->depth : 0; }

  ValuePath(const char* name, const ValuePath* outer)
      : name(name), outer(outer), depth(DepthOf(outer) + 1) {}

  const char* const name;
  const ValuePath* const outer;
  const int depth;
};

// Traces what is wrong with the value, and answers the result.
template <class Subject>
result_t FailAt(ITracer* tracer, const ValuePath* path, result_t result, const Subject& subject) {
  Trace line(tracer, kTraceError);
  if (TraceStream* stream = line.stream()) {
    *stream << "Error: `" << subject << "` while working on ";
    for (; path; path = path->outer) *stream << '`' << path->name << "` of ";
    *stream << "`user-defined value`: " << ResultCodeWithText{result};
  }
  return result;
}

}  // namespace oxu
