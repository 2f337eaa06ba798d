// Writes lines to one file on a thread of its own, so that those who trace wait for the disk only
// when a queue of 128 KB is full.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/sync/thread.h"
#include "oxu/tracing/trace_channel/level_channel.h"
#include "oxu/tracing/trace_file/line_file.h"
#include "oxu/tracing/trace_file/wait_records.h"
#include "platform/threads/event.h"

namespace oxu {

class FileChannelEx : public LevelChannel<ITraceChannelFlush> {
 public:
  // Raises CheckResultFailedException when the file can't be opened or begun.
  FileChannelEx(wstring_view_t path, string_view_t header, bool shared);

  // Returns when all lines are in the file. The writing thread waits for nobody, so this may happen
  // on any thread.
  ~FileChannelEx();

  result_t Flush() override;

 protected:
  // Answers how the last write to the file went, which may have been that of an earlier line.
  result_t WriteLine(const TraceChannelRecord& record) override;

 private:
  static constexpr std::size_t kQueueSize = 128 << 10;

  void Enqueue(std::string_view text);
  std::string_view NextInQueue();
  void WriteQueue();

  LineFile file_;  // the writing thread's
  WaitRecords waits_;

  std::mutex line_mutex_;   // one line after the other
  std::mutex queue_mutex_;  // guards the two counts
  const std::unique_ptr<char[]> queue_;
  std::uint64_t queued_ = 0;  // bytes since the beginning; the place in the queue is the rest
  std::uint64_t written_ = 0;

  std::mutex flush_mutex_;  // one flush after the other
  std::atomic<bool> flush_requested_{false};
  std::atomic<bool> stopping_{false};
  std::atomic<result_t> write_result_{sOk};
  std::atomic<result_t> flush_result_{sOk};
  platform::Event data_available_{platform::Event::kAutoReset};
  platform::Event space_freed_{platform::Event::kAutoReset};
  platform::Event flushed_{platform::Event::kAutoReset};
  Thread writer_;
};

}  // namespace oxu
