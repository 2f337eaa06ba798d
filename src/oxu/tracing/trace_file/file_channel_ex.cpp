/*
 * Passes lines through a ring buffer to a thread that appends them to the file. WriteLine copies a
 * line's pieces in with Enqueue and wakes WriteQueue, which takes contiguous stretches from
 * NextInQueue and frees their room once they are written. Flush and the destructor set a flag
 * first and then the same event, so the thread sees the request when it wakes.
 */
#include "oxu/tracing/trace_file/file_channel_ex.h"

#include <algorithm>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/tracing/trace_file/open_trace_file.h"
#include "oxu/tracing/trace_file/trace_file_text.h"
#include "platform/errors/write_signals.h"
#include "platform/process/clock.h"

namespace oxu {

FileChannelEx::FileChannelEx(wstring_view_t path, string_view_t header, bool shared)
    : queue_(new char[kQueueSize]) {
  filesystem::File file;
  CheckResult(OpenTraceFile(path, shared, 0, platform::kOpenAlways, &file));
  const platform::WriteSignalsHeld held;
  CheckResult(file_.Open(std::move(file)));
  CheckResult(file_.Append(MakeTraceFileHeader(header)));
  // Started last, since file_ belongs to this thread from here on, and a failure above leaves no
  // thread to be joined.
  writer_ = Thread([this] { WriteQueue(); });
}

FileChannelEx::~FileChannelEx() {
  stopping_ = true;
  data_available_.Set();
  writer_.Join();
}

result_t FileChannelEx::WriteLine(const TraceChannelRecord& record) {
  {
    // Held for all three pieces, also while Enqueue waits for room, or lines would mix. Only a
    // lock that is taken already counts as a wait.
    std::unique_lock line(line_mutex_, std::try_to_lock);
    if (!line) {
      const std::uint64_t begin = platform::SystemTicks();
      line.lock();
      waits_.Add(WaitRecords::kForLock, begin, platform::SystemTicks());
    }
    for (const std::string_view text :
         {std::string_view(record.prefix), std::string_view(record.message), kLineEnd}) {
      Enqueue(text);
    }
  }
  data_available_.Set();
  return write_result_;
}

// Only one thread at a time.
void FileChannelEx::Enqueue(std::string_view text) {
  std::unique_lock guard(queue_mutex_);
  while (!text.empty()) {
    const std::size_t place = queued_ % kQueueSize;
    // The lesser of the free bytes and those up to the end of the ring. With queued_ 131000 and
    // written_ 100000, 100072 are free but only 72 lie before the end; the next round goes on at
    // place 0.
    const std::size_t room = std::min(kQueueSize - (queued_ - written_), kQueueSize - place);
    if (room == 0) {
      // The writing thread needs this mutex to free room. It must be woken here too, as WriteLine
      // does so only after the whole line, which may be longer than the queue. The event may stem
      // from an earlier write, so the room is computed again.
      guard.unlock();
      data_available_.Set();
      const std::uint64_t begin = platform::SystemTicks();
      space_freed_.Wait();
      waits_.Add(WaitRecords::kForSpace, begin, platform::SystemTicks());
      guard.lock();
      continue;
    }
    const std::size_t length = text.copy(queue_.get() + place, room);
    queued_ += length;
    text.remove_prefix(length);
  }
}

std::string_view FileChannelEx::NextInQueue() {
  const std::lock_guard guard(queue_mutex_);
  const std::size_t place = written_ % kQueueSize;
  return {queue_.get() + place, std::min<std::size_t>(queued_ - written_, kQueueSize - place)};
}

void FileChannelEx::WriteQueue() {
  using Phase = WaitRecords::Phase;
  for (bool stopping = false; !stopping;) {
    waits_.Note(Phase::kWaiting);
    data_available_.Wait();
    // Asked first: what was queued before the request belongs to it.
    stopping = stopping_;
    const bool flush = flush_requested_.exchange(false);

    waits_.Note(Phase::kIdle);
    // All that was in the queue are two pieces at most. What others add meanwhile comes next time,
    // or a flush would wait for it, too.
    for (int piece = 0; piece < 2; ++piece) {
      const std::string_view text = NextInQueue();
      if (text.empty()) break;
      waits_.Note(Phase::kWriting, static_cast<std::uint32_t>(text.size()));
      write_result_ = file_.Append(text);
      {
        const std::lock_guard guard(queue_mutex_);
        // Counted only now, because text points into the queue and Enqueue may overwrite what is
        // counted as written. Text that failed is counted too, or those who wait for room would
        // wait forever.
        written_ += text.size();
      }
      space_freed_.Set();
    }
    if (flush) {
      waits_.Note(Phase::kFlushing);
      const result_t result = file_.Flush();
      flush_result_ = Failed(write_result_) ? write_result_.load() : result;
      flushed_.Set();
    }
  }
  file_.Append(MakeTraceFileFooter());
}

result_t FileChannelEx::Flush() {
  const std::lock_guard guard(flush_mutex_);
  flush_requested_ = true;
  data_available_.Set();
  flushed_.Wait();
  return flush_result_;
}

}  // namespace oxu
