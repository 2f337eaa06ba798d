// Where errors end: interface operations answer result codes, and no exception leaves them.
//
//   result_t Storage::Open(const char* path) {
//     return Guarded(tracer(), "Storage::Open", [&] {
//       ThrowIfFailed(file_.Open(path));
//     });
//   }
#pragma once

#include <concepts>
#include <exception>
#include <type_traits>

#include <oxu/runtime/result.h>
#include <oxu/runtime/services.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

// In a handler: writes the exception, with those nested in it, to one line after `text`, and
// answers its result code. Tracer and text may be null. Raises nothing.
result_t TraceCurrentException(TracerRef tracer, const char* text);

// The same with the tracer of a locator, which may be null or have none.
result_t TraceCurrentExceptionFor(IServiceLocator* locator, const char* text);

// The result code that those two answer for an exception.
result_t ResultOf(const std::exception_ptr& error);

// An exception in a line, with those nested in it.
TraceStream& operator<<(TraceStream& line, const std::exception_ptr& error);
TraceStream& operator<<(TraceStream& line, const std::exception& error);

namespace detail {

// In a handler for anything: whether it caught the end of the thread, which unwinds the stack like
// an exception and must go on doing so.
inline bool IsThreadEnding() { return !std::current_exception(); }

// Answers what the operation answers, sOk when that is nothing, or what `handle` makes of an
// exception.
template <std::invocable Operation, class Handle>
result_t Guard(Operation& operation, Handle handle) {
  try {
    if constexpr (std::is_void_v<std::invoke_result_t<Operation&>>) {
      operation();
      return sOk;
    } else {
      static_assert(std::is_same_v<std::invoke_result_t<Operation&>, result_t>);
      return operation();
    }
  } catch (...) {
    if (IsThreadEnding()) throw;
    return handle();
  }
}

}  // namespace detail

// Runs an operation that answers a result code or nothing. What it raises is traced after `text`
// and answered as its result code.
template <std::invocable Operation>
result_t Guarded(TracerRef tracer, const char* text, Operation operation) {
  return detail::Guard(operation, [&] { return TraceCurrentException(tracer, text); });
}

// With the tracer of a locator, which is asked for it only when something was raised.
template <std::invocable Operation>
result_t Guarded(IServiceLocator* locator, const char* text, Operation operation) {
  return detail::Guard(operation, [&] { return TraceCurrentExceptionFor(locator, text); });
}

// Traces nothing.
template <std::invocable Operation>
result_t Guarded(Operation operation) {
  return detail::Guard(operation, [] { return TraceCurrentException(nullptr, nullptr); });
}

}  // namespace oxu
