// Writes lines to one file as memory: each is in the file when Write returns.
#pragma once

#include <oxu/runtime/text/string_view.h>

#include "oxu/tracing/trace_channel/level_channel.h"
#include "oxu/tracing/trace_file/mapped_text.h"

namespace oxu {

class MappedFileChannel : public LevelChannel<ITraceChannelFlush> {
 public:
  // Raises CheckResultFailedException when the file can't be opened or the disk is full.
  MappedFileChannel(wstring_view_t path, string_view_t header, bool shared);
  ~MappedFileChannel();

  result_t Flush() override { return file_.Flush(); }

 protected:
  result_t WriteLine(const TraceChannelRecord& record) override;

 private:
  MappedText file_;
};

}  // namespace oxu
