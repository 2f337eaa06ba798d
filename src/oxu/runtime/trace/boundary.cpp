#include "oxu/runtime/trace/boundary.h"

#include <exception>
#include <new>
#include <stdexcept>
#include <typeinfo>

#include <oxu/runtime/exception.h>

namespace oxu {
namespace {

struct Reading {
  result_t code;
  std::exception_ptr nested;
};

template <class Error>
std::exception_ptr NestedIn(const Error& error) {
  const auto* const outer = dynamic_cast<const std::nested_exception*>(&error);
  return outer ? outer->nested_ptr() : nullptr;
}

result_t FailureOf(const exception& error) {
  const result_t code = error.GetResultCode();
  return Failed(code) ? code : eExceptionWithSuccess;
}

// Appends what the exception says to `line`, when there is one.
Reading Read(const std::exception_ptr& error, TraceStream* line) {
  const auto standard = [line](result_t code, const std::exception& caught) -> Reading {
    if (line) *line << caught.what();
    return {code, NestedIn(caught)};
  };
  try {
    std::rethrow_exception(error);
  } catch (const ResultCodeException& caught) {
    if (line) *line << caught.GetLocationText();
    return {FailureOf(caught), NestedIn(caught)};
  } catch (const Exception& caught) {
    if (line) *line << caught.GetLocationText();
    return {eExceptionWithoutResult, NestedIn(caught)};
  } catch (const exception& caught) {
    return standard(FailureOf(caught), caught);
  } catch (const std::bad_alloc& caught) {
    return standard(eOutOfMemory, caught);
  } catch (const std::bad_cast& caught) {
    return standard(eBadCast, caught);
  } catch (const std::length_error& caught) {
    return standard(eInvalidSize, caught);
  } catch (const std::out_of_range& caught) {
    return standard(eOutOfRange, caught);
  } catch (const std::invalid_argument& caught) {
    return standard(eInvalidArgument, caught);
  } catch (const std::exception& caught) {
    return standard(eExceptionWithoutResult, caught);
  } catch (const std::nested_exception& caught) {
    if (line) *line << "unknown exception";
    return {eUnknownException, caught.nested_ptr()};
  } catch (...) {
    if (line) *line << "unknown exception";
    return {eUnknownException, nullptr};
  }
}

void WriteChain(TracerRef tracer, const char* text, const std::exception_ptr& error) {
  Trace trace(tracer, kTraceError);
  TraceStream* const line = trace.stream();
  if (!line) return;
  if (text) *line << text << " ";
  *line << error;
}

}  // namespace

result_t ResultOf(const std::exception_ptr& error) {
  return error ? Read(error, nullptr).code : eNoCurrentException;
}

TraceStream& operator<<(TraceStream& line, const std::exception_ptr& error) {
  for (std::exception_ptr link = error; link;) link = Read(link, &line).nested;
  return line;
}

TraceStream& operator<<(TraceStream& line, const std::exception& error) {
  if (const auto* const located = dynamic_cast<const Exception*>(&error)) {
    line << located->GetLocationText();
  } else {
    line << error.what();
  }
  return line << NestedIn(error);
}

result_t TraceCurrentException(TracerRef tracer, const char* text) {
  const std::exception_ptr error = std::current_exception();
  const result_t code = ResultOf(error);
  try {
    WriteChain(tracer, text, error);
  } catch (...) {
    if (detail::IsThreadEnding()) throw;
    // That only shortens the line.
  }
  return code;
}

result_t TraceCurrentExceptionFor(IServiceLocator* locator, const char* text) {
  ObjectPtr<ITracer> tracer;
  if (locator) {
    Guarded([&] { return GetInterface(locator, tracer); });
  }
  return TraceCurrentException(tracer, text);
}

}  // namespace oxu
