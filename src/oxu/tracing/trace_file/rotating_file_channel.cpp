/*
 * Writes lines to a series of files, going on to the next when size or period is used up. Write
 * holds section_ while WriteLine ends the old file, begins a new one and appends the line. The
 * series is told the size after each header and footer, and hands out outdated files when a new
 * one has begun.
 */
#include "oxu/tracing/trace_file/rotating_file_channel.h"

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/tracing/trace_file/rotation.h"
#include "oxu/tracing/trace_file/trace_file_text.h"

namespace oxu {

RotatingFileChannel::RotatingFileChannel(const RotatingFileChannelSettings& settings, bool shared)
    : period_(settings.period),
      maximum_size_(settings.maximum_file_size),
      header_(settings.header),
      series_(settings, shared) {
  // Where that fails, the first line begins a new file.
  if (settings.continue_newest && Succeeded(series_.Continue(text_, &begun_))) WriteHeader();
}

RotatingFileChannel::~RotatingFileChannel() { EndFile(); }

result_t RotatingFileChannel::Write(const TraceChannelRecord* record) {
  if (!limit_.Admits(*record)) return sFalse;
  TraceFileSeries::Outdated outdated;
  const result_t result = Guarded([&] {
    const CriticalSectionGuard guard(section_);
    return WriteLine(*record, &outdated);
  });
  // The line is written, whatever becomes of them.
  (void)Guarded([&] { outdated.Delete(); });
  return result;
}

result_t RotatingFileChannel::WriteLine(const TraceChannelRecord& record,
                                        TraceFileSeries::Outdated* outdated) {
  const std::string_view texts[] = {record.prefix, record.message, kLineEnd};
  std::size_t length = 0;
  for (const std::string_view text : texts) length += text.size();

  if (text_.IsOpen() && IsFileOver({record.time}, length)) EndFile();
  if (!text_.IsOpen()) {
    // After a failed attempt, lines are turned away for a second instead of each trying to open a
    // file. The watch starts before BeginFile, so it runs however that ends, and is dropped on
    // success.
    if (failed_ && failed_->ElapsedMilliseconds() < 1000) return eNotReady;
    failed_.emplace();
    if (const result_t result = BeginFile({record.time}); Failed(result)) return result;
    failed_.reset();
    *outdated = series_.TakeOutdated();
  }
  // The size isn't checked again for a new file: a line longer than the maximum still gets
  // written, to a file of its own at first.
  return text_.Append(texts);
}

bool RotatingFileChannel::IsFileOver(datetime_t time, std::size_t length) {
  // Leaves room for the footer. If that took 50 bytes and the maximum were 1000, a line of 60
  // would fit behind 890 bytes, but not behind 891. A maximum of 0 means no limit.
  if (maximum_size_ != 0 && text_.size() + length + TraceFileFooter::capacity() > maximum_size_) {
    return true;
  }
  // All periods end with a minute.
  const std::uint64_t minute = time.ticks / datetime::kMinute;
  if (period_ == kTraceFileForever || minute == checked_minute_) return false;
  // Only the first line in a new minute pays for the conversion to wall time.
  checked_minute_ = minute;
  return IsPeriodOver(period_, begun_, ToWallTime(time));
}

result_t RotatingFileChannel::BeginFile(datetime_t time) {
  const datetime_t wall_time = ToWallTime(time);
  const result_t result = series_.Begin(wall_time, text_);
  if (Failed(result)) return result;
  begun_ = wall_time;
  WriteHeader();
  return sOk;
}

void RotatingFileChannel::WriteHeader() {
  const string_t header = MakeTraceFileHeader(header_);
  const std::string_view texts[] = {header};
  text_.Append(texts);  // when it has no room, the line will tell
  series_.SetNewestSize(text_.size());
}

void RotatingFileChannel::EndFile() {
  if (!text_.IsOpen()) return;
  text_.Close(MakeTraceFileFooter());
  // The size is still known after Close and includes the footer.
  series_.SetNewestSize(text_.size());
}

result_t RotatingFileChannel::SetLevel(std::uint32_t level) {
  limit_.Set(level);
  return sOk;
}

result_t RotatingFileChannel::SetHeaderText(const char* text) {
  // WriteHeader reads header_ under the same section. A file that is already open keeps its
  // header; the new text is for the next one.
  const CriticalSectionGuard guard(section_);
  return header_.try_assign(text) ? sOk : eOutOfMemory;
}

result_t RotatingFileChannel::Flush() {
  const CriticalSectionGuard guard(section_);
  return text_.IsOpen() ? text_.Flush() : eInvalidState;
}

}  // namespace oxu
