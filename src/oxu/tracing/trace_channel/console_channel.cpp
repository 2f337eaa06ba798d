/*
 * Writes prefix and message as one line to std::cout, one thread at a time, whichever channel they
 * come through.
 */
#include "oxu/tracing/trace_channel/console_channel.h"

#include <iostream>
#include <mutex>

#include "platform/errors/write_signals.h"
#include "platform/process/process_wide.h"

namespace oxu {
namespace {

struct Console : std::mutex {};  // one for all channels

}  // namespace

result_t ConsoleChannel::WriteLine(const TraceChannelRecord& record) {
  const std::lock_guard guard(platform::ProcessWide<Console>());
  const platform::WriteSignalsHeld held;
  std::cout << std::string_view(record.prefix) << std::string_view(record.message) << std::endl;
  if (std::cout) return sOk;
  // The flush of std::endl has shown the error. If its state stayed, every later line would fail
  // untried.
  std::cout.clear();
  return eUnspecified;
}

}  // namespace oxu
