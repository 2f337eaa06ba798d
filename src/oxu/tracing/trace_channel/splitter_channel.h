// Passes each line to several channels.
#pragma once

#include <vector>

#include <oxu/runtime/implements.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/tracing/trace_channel/line_lock.h"

namespace oxu {

class SplitterChannel : public Implements<ITraceChannel, ITraceSplitter> {
 public:
  // Always succeeds: the channels' answers are not looked at.
  result_t Write(const TraceChannelRecord* record) override;

  result_t AddChannel(ITraceChannel* channel) override;
  result_t RemoveChannel(ITraceChannel* channel) override;

 private:
  LineLock lock_;
  std::vector<ObjectPtr<ITraceChannel>> channels_;
};

}  // namespace oxu
