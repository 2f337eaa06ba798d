/*
 * Collects long waits together with what the writing thread did around them. Add stores a record
 * wait and leaves newest_ pointing to it; the next Note of kWaiting completes it with the phases.
 * Both run under the mutex.
 */
#include "oxu/tracing/trace_file/wait_records.h"

#include "oxu/runtime/sync/thread_priority.h"
#include "platform/process/clock.h"
#include "platform/threads/thread.h"

namespace oxu {

void WaitRecords::Add(Kind kind, std::uint64_t begin, std::uint64_t end) {
  // Adding to `begin` avoids an unsigned wrap when `end` is earlier.
  if (end < begin + platform::kTicksPerSecond / 1000) return;
  const std::lock_guard guard(mutex_);
  Waits& waits = waits_[kind];
  waits.total += end - begin;
  ++waits.count;
  if (end - begin <= waits.longest) return;
  waits.longest = end - begin;
  // The sixth record overwrites the first.
  newest_ = &waits.last_longest[waits.records++ % waits.last_longest.size()];
  *newest_ = {.begin = begin,
              .end = end,
              .thread_id = platform::CurrentThreadId(),
              .cpu_priority = GetCurrentThreadCpuPriority(),
              .io_priority = GetCurrentThreadIoPriority(),
              .memory_priority = GetCurrentThreadMemoryPriority(),
              .phases = {}};
}

void WaitRecords::Note(Phase phase, std::uint32_t bytes) {
  const std::lock_guard guard(mutex_);
  // Copied before the new note is added, so the wait gets the finished round.
  if (phase == Phase::kWaiting && newest_) {
    newest_->phases = phases_;
    newest_ = nullptr;
  }
  phases_[notes_++ % phases_.size()] = {platform::SystemTicks(), phase, bytes};
}

}  // namespace oxu
