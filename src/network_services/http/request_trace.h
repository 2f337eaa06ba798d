// The trace lines of the HTTP client service and of its requests.
#pragma once

#include <cstdint>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::http_client {

inline constexpr char kTag[] = "httpcli\t";

// A line that begins with the tag and the address of a request.
class RequestLine : public oxu::Trace {
 public:
  RequestLine(oxu::TracerRef tracer, std::uint32_t level, const void* request)
      : Trace(tracer, level) {
    if (oxu::TraceStream* line = stream()) *line << kTag << "Req " << request;
  }
};

// Writes the lines of one request: `log(kTraceInfo) << " cancel"`.
class RequestLog {
 public:
  RequestLog(oxu::ITracer* tracer, const void* request) : tracer_(tracer), request_(request) {}

  RequestLine operator()(std::uint32_t level) const { return {tracer_, level, request_}; }

  bool Wants(std::uint32_t level) const {
    return tracer_->GetBuffer(level, nullptr, 0) == oxu::eTraceLevelOk;
  }
  oxu::ITracer* tracer() const { return tracer_.get(); }
  const void* request() const { return request_; }

 private:
  oxu::ObjectPtr<oxu::ITracer> tracer_;
  const void* request_;
};

}  // namespace network_services::http_client
