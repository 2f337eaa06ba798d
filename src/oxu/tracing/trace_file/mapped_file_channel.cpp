#include "oxu/tracing/trace_file/mapped_file_channel.h"

#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/time/clock.h"
#include "oxu/tracing/trace_file/open_trace_file.h"
#include "oxu/tracing/trace_file/trace_file_text.h"
#include "platform/threads/thread.h"

namespace oxu {
namespace {

// Who was killed keeps its files until the system has ended all its threads. The next one, which
// may be started at once, waits a little for its trace file.
result_t OpenWhenFree(wstring_view_t path, bool shared, filesystem::File* file) {
  const Stopwatch watch;
  for (;;) {
    const result_t result = OpenTraceFile(path, shared, 0, platform::kOpenAlways, file);
    if (result != eSharingViolation || watch.ElapsedMilliseconds() > 200) return result;
    platform::SleepFor(5);
  }
}

}  // namespace

MappedFileChannel::MappedFileChannel(wstring_view_t path, string_view_t header, bool shared) {
  filesystem::File file;
  CheckResult(OpenWhenFree(path, shared, &file));
  CheckResult(file_.Open(std::move(file)));
  const string_t first = MakeTraceFileHeader(header);
  const std::string_view texts[] = {first};
  const result_t begun = file_.Append(texts);
  if (Failed(begun)) file_.Close({});  // as it was
  CheckResult(begun);
}

MappedFileChannel::~MappedFileChannel() { file_.Close(MakeTraceFileFooter()); }

result_t MappedFileChannel::WriteLine(const TraceChannelRecord& record) {
  const std::string_view texts[] = {record.prefix, record.message, kLineEnd};
  return file_.Append(texts);
}

}  // namespace oxu
