#include "oxu/tracing/trace_channel/debug_output_channel.h"

#include <new>

#include <oxu/runtime/text/basic_string.h>

#include "platform/process/debug_output.h"

namespace oxu {

result_t DebugOutputChannel::WriteLine(const TraceChannelRecord& record) {
  try {
    string_t line{std::string_view(record.prefix)};
    line += std::string_view(record.message);
    line += kLineEnd;
    platform::WriteDebugOutput(line);
  } catch (const std::bad_alloc&) {
    // Nobody misses a line that there is no memory for.
  }
  return sOk;
}

}  // namespace oxu
