// The trace files that a channel writes one after the other, in their folder.
#pragma once

#include <cstdint>
#include <vector>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/tracing/trace_file/mapped_text.h"
#include "oxu/tracing/trace_file/trace_file_names.h"

namespace oxu {

class TraceFileSeries {
 public:
  // Makes the folder when it is missing, and looks for the files that are there. What processes
  // that were killed left of theirs is put in order. Raises ResultCodeException.
  TraceFileSeries(const RotatingFileChannelSettings& settings, bool shared);

  // Opens `text` on a new file, for a line of this time on the wall. Other processes may be writing
  // files of the same series: theirs are left alone. After a failure there is no new file.
  result_t Begin(datetime_t wall_time, MappedText& text);

  // Opens `text` on the newest file, if there is one, and tells when that was begun.
  result_t Continue(MappedText& text, datetime_t* begun);

  // Notes how long the newest file is.
  void SetNewestSize(std::uint64_t size) { files_.front().size = size; }

  // Takes the files out of the series that are too many or too much, and gives their paths. Never
  // takes the newest.
  std::vector<wstring_t> TakeOutdated();

  // Leaves the file when someone is writing to it.
  static void Delete(const wstring_t& path);

 private:
  struct Entry {
    wstring_t name;
    std::uint64_t size = 0;
    datetime_t written;
  };

  void List();
  result_t TryBegin(const wstring_t& stem, MappedText& text);
  int NextIndex(const wstring_t& stem) const;
  result_t NumberNewest(const wstring_t& name);
  wstring_t PathOf(const wstring_t& name) const { return folder_ + name; }

  wstring_t folder_;  // with a separator at its end
  TraceFileNames names_;
  const std::uint32_t maximum_files_;
  const std::uint64_t maximum_total_size_;
  const string_t security_;
  const bool compressed_;
  const bool shared_;
  std::vector<Entry> files_;  // the newest first
};

}  // namespace oxu
