// Gives lines to the debugger that listens to the process, if there is one.
#pragma once

#include "oxu/trace_channel/level_channel.h"

namespace oxu {

class DebugOutputChannel : public LevelChannel<> {
 protected:
  result_t WriteLine(const TraceChannelRecord& record) override;
};

}  // namespace oxu
