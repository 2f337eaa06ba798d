/*
 * Lends out heap buffers for trace lines and turns each finished line into a record for the sink.
 * GetBuffer puts the level in front of the text; Commit finds it there and frees the block, so the
 * tracer keeps no list of open lines. Commits share the lock that SetSink takes alone, while the
 * level limit is atomic and needs none.
 */
#include "oxu/tracing/trace_channel/root_tracer.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string_view>

#include "platform/process/clock.h"
#include "platform/process/identity.h"
#include "platform/threads/thread.h"

namespace oxu {
namespace {

// Each buffer follows the level of its line in one block.
constexpr std::size_t kLevelSize = sizeof(std::uint32_t);

struct Free {
  void operator()(char* block) const { std::free(block); }
};
using Block = std::unique_ptr<char, Free>;

}  // namespace

result_t RootTracer::GetBuffer(std::uint32_t level, TraceBuffer* line, std::uint32_t size) {
  const bool admitted = level <= __atomic_load_n(&limit_, __ATOMIC_RELAXED);
  if (!line) return admitted ? eTraceLevelOk : eTraceLevelProhibited;

  const bool is_new = !line->buffer;
  // The limit is applied to new lines only: one that already has a buffer may still grow after the
  // level was lowered.
  if (is_new && !admitted) return eNotMatched;
  // Owns the old block while realloc may fail. If it does, the block is freed and line->buffer
  // stays null, so the caller keeps no dangling pointer.
  Block former(is_new ? nullptr : line->buffer - kLevelSize);
  line->buffer = nullptr;
  auto* const block = static_cast<char*>(std::realloc(former.get(), size + kLevelSize));
  if (!block) return eOutOfMemory;
  (void)former.release();
  if (is_new) std::memcpy(block, &level, kLevelSize);
  line->buffer = block + kLevelSize;
  return sOk;
}

result_t RootTracer::Commit(char* buffer, std::uint32_t length) {
  constexpr std::uint32_t kTerminated = -1;
  // Frees the block on every way out, also without a sink. The record's text points into it, so it
  // has to outlive the sink's Write.
  const Block block(buffer - kLevelSize);
  const std::shared_lock guard(lock_);
  if (!sink_) return sFalse;

  TraceChannelRecord record;
  record.line = std::string_view(buffer, length == kTerminated ? std::strlen(buffer) : length);
  record.message = record.line;
  record.thread_id = platform::CurrentThreadId();
  record.time = platform::SystemTicks();
  std::memcpy(&record.level, block.get(), kLevelSize);
  record.process_id = platform::CurrentProcessId();
  return sink_->Write(&record);
}

result_t RootTracer::SetSink(ITraceChannel* sink) {
  ObjectPtr<ITraceChannel> exchanged(sink);  // the former one dies outside the lock
  // Waits for commits in progress: after the return no line is still on its way to the former
  // sink.
  const std::lock_guard guard(lock_);
  sink_.swap(exchanged);
  return sOk;
}

result_t RootTracer::GetSink(ITraceChannel** sink) {
  const std::shared_lock guard(lock_);
  *sink = ObjectPtr(sink_).relinquish();
  return sOk;
}

result_t RootTracer::SetLevel(std::uint32_t level) {
  __atomic_store_n(&limit_, level, __ATOMIC_RELAXED);
  return sOk;
}

result_t RootTracer::GetLevel(std::uint32_t* level) {
  *level = __atomic_load_n(&limit_, __ATOMIC_RELAXED);
  return sOk;
}

}  // namespace oxu
