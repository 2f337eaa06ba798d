// A text file that has whole lines only, also on a full disk.
#pragma once

#include <cstdint>
#include <string_view>

#include <oxu/runtime/result.h>

#include "oxu/runtime/file/file.h"
#include "platform/process/forks.h"

namespace oxu {

// For one thread at a time.
class LineFile {
 public:
  // Takes over a file that is open for reading and writing. Text is added behind what it has.
  result_t Open(filesystem::File file);

  // Adds text, which may end in the middle of a line. What doesn't fit is lost line by line: a
  // beginning without its end is taken out of the file again.
  result_t Append(std::string_view text);

  result_t Flush() { return file_.Flush(); }

 private:
  filesystem::File file_;
  platform::OwnLock lock_;
  std::uint64_t size_ = 0;
  std::uint64_t lines_size_ = 0;  // up to the end of the last whole line
  result_t lost_ = sOk;           // why the line whose rest comes next is not in the file
};

}  // namespace oxu
