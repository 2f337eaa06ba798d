// The module's own tracer. It lends out the lines' buffers and hands each finished line to its
// sink, on the thread that wrote it.
#pragma once

#include <cstdint>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/tracing/trace_channel/line_lock.h"

namespace oxu {

class RootTracer : public Implements<ITracer, ITraceSinkHolder, ILevelReference> {
 public:
  result_t GetBuffer(std::uint32_t level, TraceBuffer* line, std::uint32_t size) override;
  // Answers what the sink answers, sFalse without one. A length of -1 stands for terminated text.
  result_t Commit(char* buffer, std::uint32_t length) override;

  result_t SetSink(ITraceChannel* sink) override;
  result_t GetSink(ITraceChannel** sink) override;
  result_t SetLevel(std::uint32_t level) override;
  result_t GetLevel(std::uint32_t* level) override;

  const std::uint32_t* GetLevel() override { return &limit_; }

 private:
  std::uint32_t limit_ = kTraceAny;  // read through the reference while it is set
  LineLock lock_;
  ObjectPtr<ITraceChannel> sink_;
};

}  // namespace oxu
