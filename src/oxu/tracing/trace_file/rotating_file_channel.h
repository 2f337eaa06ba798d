// Writes lines to a series of files. A line never spans two of them.
#pragma once

#include <cstdint>
#include <optional>

#include <oxu/runtime/implements.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/runtime/time/clock.h"
#include "oxu/tracing/trace_channel/level_channel.h"
#include "oxu/tracing/trace_file/mapped_text.h"
#include "oxu/tracing/trace_file/trace_file_series.h"
#include "platform/threads/critical_section.h"

namespace oxu {

class RotatingFileChannel
    : public Implements<ITraceChannel, IRotatingFileChannel, ITraceChannelFlush> {
 public:
  // Raises ResultCodeException when the folder can't be made or read.
  RotatingFileChannel(const RotatingFileChannelSettings& settings, bool shared);
  ~RotatingFileChannel();

  result_t Write(const TraceChannelRecord* record) override;

  result_t SetLevel(std::uint32_t level) override;
  std::uint32_t GetLevel() override { return limit_.Get(); }
  result_t Reserved() override { return eNotImplemented; }
  result_t SetHeaderText(const char* text) override;

  result_t Flush() override;

 private:
  // These need the lock. The first one gives the files that are to be deleted when it is free
  // again.
  result_t WriteLine(const TraceChannelRecord& record, TraceFileSeries::Outdated* outdated);
  bool IsFileOver(datetime_t time, std::size_t length);
  result_t BeginFile(datetime_t time);
  void WriteHeader();
  void EndFile();

  LevelLimit limit_;
  const std::uint32_t period_;
  const std::uint64_t maximum_size_;

  platform::CriticalSection section_;  // guards what follows
  string_t header_;
  TraceFileSeries series_;
  MappedText text_;   // open or not
  datetime_t begun_;  // on the wall
  std::uint64_t checked_minute_ = 0;
  std::optional<Stopwatch> failed_;  // runs since the last attempt to begin a file
};

}  // namespace oxu
