// Puts a formatted prefix in front of each line and passes it on.
#pragma once

#include <oxu/runtime/implements.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/tracing/trace_channel/line_lock.h"

namespace oxu {

class FormattingChannel : public Implements<ITraceChannel, IFormattingChannel> {
 public:
  result_t Write(const TraceChannelRecord* record) override;

  result_t GetFormat(string_t* format) override;
  result_t SetFormat(const char* format) override;
  result_t GetNext(ITraceChannel** next) override;
  result_t SetNext(ITraceChannel* next) override;

 private:
  LineLock lock_;
  string_t format_{"%X\t%I\t%p\t"};
  ObjectPtr<ITraceChannel> next_;
};

}  // namespace oxu
