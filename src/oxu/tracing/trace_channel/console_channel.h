// Writes lines to the standard output.
#pragma once

#include "oxu/tracing/trace_channel/level_channel.h"

namespace oxu {

class ConsoleChannel : public LevelChannel<> {
 protected:
  // eUnspecified when the output is closed or full.
  result_t WriteLine(const TraceChannelRecord& record) override;
};

}  // namespace oxu
