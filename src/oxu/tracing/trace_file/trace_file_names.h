// The names of a series of trace files: base2024-03-09T140507.log, or with a fixed name base.log.
// Several of one second, and the older ones of a fixed name, have an index: base_0001.log. The
// process id follows the time: base2024-03-09T140507.0004660_0001.log.
#pragma once

#include <cstdint>
#include <optional>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/datetime.h>

namespace oxu {

class TraceFileNames {
 public:
  static constexpr int kHighestIndex = 9999;

  TraceFileNames(wstring_t base, bool fixed, bool with_process_id)
      : base_(std::move(base)), fixed_(fixed), with_process_id_(with_process_id) {}

  bool fixed() const { return fixed_; }

  // Whether a file is one of the series.
  bool Include(wstring_view_t name) const;

  // The time in a name, if there is one.
  std::optional<datetime_t> TimeOf(wstring_view_t name) const;

  // The name without index and ending, for a file that is begun at a time on the wall.
  wstring_t MakeStem(datetime_t wall_time, std::uint32_t process_id) const;

  // Index 0 is written as none.
  static wstring_t Complete(wstring_view_t stem, int index);
  // None when the name doesn't continue the stem like this.
  static std::optional<int> IndexOf(wstring_view_t name, wstring_view_t stem);

 private:
  wstring_t base_;
  bool fixed_;
  bool with_process_id_;
};

}  // namespace oxu
