/*
 * Passes each record on to the next channel as a copy with a formatted prefix. Writers share the
 * lock and setters take it alone, so format and next channel can't change within a line.
 */
#include "oxu/tracing/trace_channel/formatting_channel.h"

#include <mutex>
#include <shared_mutex>

#include "oxu/tracing/trace_channel/format_prefix.h"

namespace oxu {

result_t FormattingChannel::Write(const TraceChannelRecord* record) {
  const std::shared_lock guard(lock_);
  if (!next_) return sFalse;
  const TracePrefix prefix = TraceFormatPrefix(format_, *record);
  TraceChannelRecord prefixed = *record;
  // Only a view of the local `prefix`, valid until this call returns. The next channel runs under
  // the shared lock and mustn't call SetFormat or SetNext here, which would wait for this very
  // write.
  prefixed.prefix = std::string_view(prefix);
  return next_->Write(&prefixed);
}

result_t FormattingChannel::GetFormat(string_t* format) {
  const std::shared_lock guard(lock_);
  return format->try_assign(format_) ? sOk : eOutOfMemory;
}

result_t FormattingChannel::SetFormat(const char* format) {
  const std::lock_guard guard(lock_);
  return format_.try_assign(format) ? sOk : eOutOfMemory;
}

result_t FormattingChannel::GetNext(ITraceChannel** next) {
  const std::shared_lock guard(lock_);
  *next = ObjectPtr(next_).relinquish();
  return sOk;
}

result_t FormattingChannel::SetNext(ITraceChannel* next) {
  ObjectPtr<ITraceChannel> exchanged(next);  // the former one dies outside the lock
  const std::lock_guard guard(lock_);
  next_.swap(exchanged);
  return sOk;
}

}  // namespace oxu
