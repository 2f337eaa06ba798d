#include "persistent_queue/sqlite_exception.h"

namespace persistent_queue {

wstring_t SqliteException::GetDescription() const {
  return text::ToWideLossy("SQLite error: " + std::to_string(code_) + " (" + message_ + ")");
}

TraceStream& operator<<(TraceStream& line, const LinePrefix& prefix) {
  return line << "persistent_q\t[" << prefix.at.file << ":" << prefix.at.line << "] ";
}

result_t DispatchException(ITracer* tracer, const char* method) {
  try {
    throw;
  } catch (const SystemException& error) {
    Trace(tracer, kTraceError) << LinePrefix{error.position()} << method << "() " << error;
    return error.GetResultCode();
  } catch (const SqliteException& error) {
    Trace(tracer, kTraceError) << method << "() " << error << error.step();
  } catch (const ResultCodeException& error) {
    Trace(tracer, kTraceError) << method << "() " << error;
    return error.GetResultCode();
  } catch (const std::exception& error) {
    Trace(tracer, kTraceError) << LinePrefix{SourcePosition::Here()} << method
                               << "() std::exception " << error.what();
  } catch (...) {
    Trace(tracer, kTraceError) << LinePrefix{SourcePosition::Here()} << method
                               << "() Unknown exception";
  }
  return eUnspecified;
}

}  // namespace persistent_queue
