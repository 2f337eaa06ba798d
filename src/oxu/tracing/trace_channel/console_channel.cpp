#include "oxu/tracing/trace_channel/console_channel.h"

#include <iostream>
#include <mutex>

#include "platform/errors/write_signals.h"

namespace oxu {

result_t ConsoleChannel::WriteLine(const TraceChannelRecord& record) {
  static constinit std::mutex console;  // one for all channels
  const std::lock_guard guard(console);
  const platform::WriteSignalsHeld held;
  std::cout << std::string_view(record.prefix) << std::string_view(record.message) << std::endl;
  if (std::cout) return sOk;
  std::cout.clear();
  return eUnspecified;
}

}  // namespace oxu
