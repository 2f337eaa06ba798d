// Shows lines to who runs the process in a debugger (platform/process/debug_output.h).
#pragma once

#include "oxu/tracing/trace_channel/level_channel.h"

namespace oxu {

class DebugOutputChannel : public LevelChannel<> {
 protected:
  result_t WriteLine(const TraceChannelRecord& record) override;
};

}  // namespace oxu
