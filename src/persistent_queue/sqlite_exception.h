// The queue's failures, and where they end.
#pragma once

#include <string>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"

namespace persistent_queue {

using namespace oxu;

// Its result is eUnspecified, whatever SQLite said. `step` is a literal that tells what failed.
class SqliteException : public ResultCodeException {
 public:
  SqliteException(const char* step, int code, const char* message,
                  SourcePosition at = SourcePosition::Here())
      : ResultCodeException(string_view_t(step), eUnspecified, at),
        step_(step),
        code_(code),
        message_(message ? message : "") {}

  const char* step() const { return step_; }
  int code() const { return code_; }
  wstring_t GetDescription() const override;

 private:
  const char* step_;
  int code_;
  std::string message_;
};

// What the queue's own trace lines begin with.
struct LinePrefix {
  SourcePosition at = SourcePosition::Here();
};
TraceStream& operator<<(TraceStream& line, const LinePrefix& prefix);

// In a handler: traces the exception as a failure of `method`, and answers its result.
result_t DispatchException(ITracer* tracer, const char* method);

// Runs an interface operation.
template <class Operation>
result_t Dispatched(ITracer* tracer, const char* method, Operation operation) {
  return detail::Guard(operation, [&] { return DispatchException(tracer, method); });
}

}  // namespace persistent_queue
