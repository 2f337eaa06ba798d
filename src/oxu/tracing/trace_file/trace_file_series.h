// The trace files that a channel writes one after the other, in their folder. The folder is read
// and changed as the process, whomever the calling thread acts for: or a client could see to it
// that the log ends with him.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/tracing/trace_file/mapped_text.h"
#include "oxu/tracing/trace_file/trace_file_names.h"
#include "platform/files/folder.h"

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

  // Files that are no longer in the series.
  struct Outdated {
    std::shared_ptr<const platform::Folder> folder = {};
    std::vector<wstring_t> names = {};
    bool shared = false;

    // Leaves those that someone is writing to.
    void Delete() const;
  };
  // Takes the files out of the series that are too many or too much. Never takes the newest.
  Outdated TakeOutdated();

 private:
  struct Entry {
    wstring_t name;
    std::uint64_t size = 0;
    datetime_t written;
  };

  result_t OpenFolder();
  void List();
  result_t TryBegin(const wstring_t& stem, bool numbered, MappedText& text);
  // For the next file or, with a fixed name, the newest one: it isn't another user's.
  wstring_t FindFreeName(const wstring_t& stem, int lowest_index) const;
  int NextIndex(const wstring_t& stem) const;
  result_t NumberNewest(const wstring_t& name);
  // Whether another user has a file of that name, which is left alone.
  bool IsTaken(const wstring_t& name) const;

  const wstring_t path_;
  std::shared_ptr<const platform::Folder> folder_;  // opened anew for each file, unless shared
  TraceFileNames names_;
  const std::uint32_t maximum_files_;
  const std::uint64_t maximum_total_size_;
  const string_t security_;
  const bool compressed_;
  const bool shared_;
  std::vector<Entry> files_;  // the newest first
};

}  // namespace oxu
