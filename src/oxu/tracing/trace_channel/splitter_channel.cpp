/*
 * Hands each record to the channels in the order they were added. Writers share the lock, so a
 * channel can be called by several threads at once; changes to the list wait for them.
 */
#include "oxu/tracing/trace_channel/splitter_channel.h"

#include <mutex>
#include <new>
#include <shared_mutex>

namespace oxu {

result_t SplitterChannel::Write(const TraceChannelRecord* record) {
  const std::shared_lock guard(lock_);
  for (const ObjectPtr<ITraceChannel>& channel : channels_) channel->Write(record);
  return sOk;
}

result_t SplitterChannel::AddChannel(ITraceChannel* channel) {
  if (!channel) return eInvalidArgument;
  const std::lock_guard guard(lock_);
  try {
    channels_.emplace_back(channel);
    return sOk;
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }
}

result_t SplitterChannel::RemoveChannel(ITraceChannel* channel) {
  const ObjectPtr<ITraceChannel> kept(channel);  // until the lock is free again
  const std::lock_guard guard(lock_);
  // Removes every entry of the channel: one added twice got each line twice, and gets none after a
  // single call.
  return std::erase(channels_, kept) != 0 ? sOk : eNotFound;
}

}  // namespace oxu
